/**
 * A small page of the agent's own making, which may run scripts and nothing else. It is the host that keeps it from the
 * network: `src/desktop/chromium/requests.ts`.
 */
import { memo } from 'react';
import { Spin } from '../../foundation/kit/progress.tsx';
import type { WidgetEntry } from '../../rules/media.ts';
import { DegradedBox, EmbedBox, EmbedCard } from './embed.tsx';

const WEB_ADDRESS = /^https?:\/\//i;

export const WidgetBody = memo(function WidgetBody({ entry: { state, meta } }: { entry: WidgetEntry }) {
  const { url, title } = meta;
  // Any other address would be read as one of this page's own.
  const hasFailed = state === 'failed' || (url !== null && !WEB_ADDRESS.test(url));
  return (
    <EmbedCard tone={hasFailed ? 'error' : 'ok'} name="Widget" arg={title} meta="sandboxed · no network">
      <EmbedBox shape={meta}>
        {hasFailed ? (
          <DegradedBox label="The widget failed to load" />
        ) : url ? (
          <iframe
            // A frame stays at its first address.
            key={url}
            src={url}
            title={title ?? 'Widget'}
            sandbox="allow-scripts"
            referrerPolicy="no-referrer"
            loading="lazy"
          />
        ) : (
          <Spin size={18} />
        )}
      </EmbedBox>
    </EmbedCard>
  );
});
