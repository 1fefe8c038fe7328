/** What fills the box of a finished picture or film. A click opens it large. */
import { Download } from 'lucide-react';
import { type MouseEvent, useEffectEvent, useRef, useState } from 'react';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import { PREVIEW_PATH_EVENT, raisePageEvent } from '../../foundation/page-events.ts';
import { onLineBack, useSubscriptions } from '../../foundation/subscriptions.ts';
import { type MediaMeta, mediaKindFromMime } from '../../rules/media.ts';
import { basename } from '../../rules/paths.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import { DegradedBox } from './embed.tsx';
import styles from './ready-media.module.css';
import { saveToDownloads } from './save.ts';
import { usePeekedMedia } from './use-peeked-media.ts';

const NOT_LOADED = <DegradedBox label="Couldn’t load this media" />;

function Medium({ path, meta }: { path: string; meta: MediaMeta }) {
  // The MIME type decides between picture and film; the recorded kind counts only where the type
  // gives neither.
  const kind = mediaKindFromMime(meta.mime) ?? meta.kind;
  const label = meta.title || basename(path);
  // Part of the load key in `usePeekedMedia`, so a higher number loads the same path again.
  const [attempt, setAttempt] = useState(0);
  const media = usePeekedMedia(path, attempt);
  const film = useRef<HTMLVideoElement>(null);
  // Keeps the address that failed, not a flag: once another load brings a new address, the two
  // differ and the error goes without a reset.
  const [brokenUrl, setBrokenUrl] = useState<string | null>(null);
  // Only a failed load is repeated, so a medium that is loading or ready keeps its address when
  // the line returns. As an effect event it reads the latest `media` and `attempt`.
  const tryAgain = useEffectEvent(() => media.status === 'failed' && setAttempt(attempt + 1));
  useSubscriptions(api => [onLineBack(api, () => tryAgain())]);

  // The window shows the preview, not this row: a growing transcript may let the row go.
  const open = (event: MouseEvent) => {
    event.preventDefault();
    // A film would otherwise play on behind its preview. For a picture the ref is null and nothing
    // happens.
    film.current?.pause();
    raisePageEvent(PREVIEW_PATH_EVENT, { path, label, mime: meta.mime ?? undefined });
  };

  function content() {
    if (media.status === 'loading') return <Spin size={18} />;
    // Past this line the status is "ready", so `media.url` is there for both elements below.
    if (media.status === 'failed' || media.url === brokenUrl) return NOT_LOADED;
    const source = { src: media.url, onError: () => setBrokenUrl(media.url) };
    if (kind === 'image') return <img {...source} alt={label} decoding="async" />;
    return (
      <video {...source} ref={film} className={styles.film} controls preload="metadata" onClick={open} />
    );
  }

  return (
    <>
      {content()}
      <button
        type="button"
        className={styles.open}
        aria-label={`Open ${kind} preview`}
        title="Click to view"
        onClick={open}
      />
      {media.status === 'ready' && (
        <IconButton
          hook={styles.save}
          label="Download"
          icon={<Download size={14} />}
          onClick={once(() => void saveToDownloads(path))}
        />
      )}
    </>
  );
}

/**
 * The check stands outside `Medium`, because hooks can't be skipped: inside, they would start a
 * load for a missing path.
 */
export const ReadyMedia = ({ meta }: { meta: MediaMeta }) =>
  isNonEmptyText(meta.path) ? <Medium path={meta.path} meta={meta} /> : NOT_LOADED;
