/** A picture or a film in a message: while it is made, when it is there, and when it failed. */
import { memo } from 'react';
import { nowMs, useClockTick, WORKING_TICK_MS } from '../../foundation/clock.ts';
import { Spin } from '../../foundation/kit/progress.tsx';
import { late } from '../../foundation/late.tsx';
import { formatDuration } from '../../rules/format.ts';
import { type MediaEntry, mediaGrid } from '../../rules/media.ts';
import { DegradedBox, EmbedBox, EmbedCard } from './embed.tsx';
import styles from './media-body.module.css';

/**
 * Imported on demand, so the code for finished media isn't among this module's static imports.
 */
const ReadyMedia = late(() => import('./ready-media.tsx').then(code => code.ReadyMedia));

function PendingBox({ entry: { meta, beganAt } }: { entry: MediaEntry }) {
  // The elapsed time is worked out while rendering and no prop changes with it, so the tick has to
  // bring the new render.
  useClockTick(WORKING_TICK_MS);
  // The grid may draw fewer tiles than were asked for; the rest appear as "+N more". A single tile
  // gets neither a number nor the grid style.
  const { tiles, overflow } = mediaGrid(meta.count);
  return (
    <>
      <div className={tiles > 1 ? styles.tiles : undefined}>
        {Array.from({ length: tiles }, (_, index) => (
          <EmbedBox key={index} shape={meta}>
            {tiles > 1 && <span className={styles.number}>{index + 1}</span>}
            <Spin size={18} />
          </EmbedBox>
        ))}
      </div>
      {overflow > 0 && <p>+{overflow} more</p>}
      <p>
        <span className={styles.doing}>
          Generating {meta.kind} {formatDuration(beganAt === null ? 0 : nowMs() - beganAt)}
        </span>{' '}
        · this usually takes a few seconds
      </p>
    </>
  );
}

/**
 * Memo compares the entry by identity, so a change must arrive as a new object; one mutated in
 * place would not show.
 */
export const MediaBody = memo(function MediaBody({ entry }: { entry: MediaEntry }) {
  const { state, meta } = entry;
  // Any state besides pending and ready gets the failure box, but only "failed" colours the card.
  // The finished or failed box takes its shape from the same meta as the pending tiles.
  return (
    <EmbedCard
      tone={state === 'failed' ? 'error' : undefined}
      name={meta.kind === 'video' ? 'Video' : 'Image'}
      arg={meta.title}
    >
      {state === 'pending' ? (
        <PendingBox entry={entry} />
      ) : (
        <EmbedBox shape={meta}>
          {state === 'ready' ? (
            <ReadyMedia meta={meta} />
          ) : (
            <DegradedBox label="The media failed to generate" />
          )}
        </EmbedBox>
      )}
    </EmbedCard>
  );
});
