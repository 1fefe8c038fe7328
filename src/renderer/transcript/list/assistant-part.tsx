/*
 * Turns one part of a message into what is drawn for it. The part's type picks the view, but a
 * tool call is offered to a guest from the context first. A part left without a view gets no
 * wrapper either, so it adds no empty box. Whether the wrapper slides in is settled at the first
 * drawing, so a later change of `entering` can't start the motion again.
 */
import { motion } from 'motion/react';
import { memo, type ReactNode, use } from 'react';
import type { Part } from '../../../shared/transcript.ts';
import { MESSAGE_IN_ENTER } from '../../foundation/kit/motion.ts';
import { filePartViewToEntry } from '../../rules/media.ts';
import { strOrNull } from '../../rules/values.ts';
import { MediaBody } from '../media/media-body.tsx';
import { Linkified } from '../text/links.tsx';
import { renderMarkdown } from '../text/markdown.tsx';
import { BackgroundResultCard } from '../tools/job-cards.tsx';
import { PatchCard, ToolCall } from '../tools/tool-call.tsx';
import { ToolCard } from '../tools/tool-card.tsx';
import { useArrival } from './arrival.ts';
import styles from './assistant-part.module.css';
import { GuestsContext } from './guests.ts';

const BREAKS = '\r\n';

/** Without the line breaks at both ends. */
function trimBreaks(text: string): string {
  // Neither end can pass the other, so a text of nothing but breaks becomes empty and draws
  // nothing. '\n\ntwo words\n' is 12 long and is cut from 2 to 11. Spaces at the ends stay.
  let start = 0;
  let end = text.length;
  while (start < end && BREAKS.includes(text[start]!)) start += 1;
  while (end > start && BREAKS.includes(text[end - 1]!)) end -= 1;
  return text.slice(start, end);
}

const Thinking = ({ text }: { text: string }) => (
  <div className={styles.thinking}>
    <i aria-hidden="true">✻</i>
    <div>
      <span>Thinking…</span>
      <p>
        <Linkified text={text} />
      </p>
    </div>
  </div>
);

/** Null for a part that draws nothing. */
function renderAssistantPart(part: Part, showThinking: boolean, defaultExpanded = false): ReactNode {
  switch (part.type) {
    case 'text': {
      const text = trimBreaks(part.text);
      return text ? renderMarkdown(text) : null;
    }
    case 'reasoning': {
      const text = showThinking && trimBreaks(part.text);
      return text ? <Thinking text={text} /> : null;
    }
    case 'tool':
      return <ToolCall part={part} verbose={showThinking} defaultExpanded={defaultExpanded} />;
    case 'background-result':
      return <BackgroundResultCard part={part} />;
    case 'patch':
      return <PatchCard part={part} />;
    case 'file': {
      const media = filePartViewToEntry(part);
      if (media) return <MediaBody entry={media} />;
      return (
        <ToolCard
          tone="ok"
          name="File"
          arg={[strOrNull(part.filename) ?? '(file)', part.mime].filter(Boolean).join(' · ')}
        />
      );
    }
    default:
      return <ToolCard name={part.type} />;
  }
}

interface AssistantPartProps {
  part: Part;
  showThinking: boolean;
  entering?: boolean;
  defaultExpanded?: boolean;
}

export const AssistantPart = memo(function AssistantPart({
  part,
  showThinking,
  entering = false,
  defaultExpanded,
}: AssistantPartProps) {
  // Stands before the early return, because hooks must run in the same order at each drawing.
  const arrives = useArrival(part.id, entering);
  const { toolCard } = use(GuestsContext);
  const guest = part.type === 'tool' ? toolCard?.(part) : undefined;
  // Only undefined hands the call on to the ordinary card. A guest that answers null hides the
  // call, since null is then the view.
  const view = guest === undefined ? renderAssistantPart(part, showThinking, defaultExpanded) : guest;
  if (!view) return null;
  return arrives ? <motion.div {...MESSAGE_IN_ENTER}>{view}</motion.div> : <div>{view}</div>;
});
