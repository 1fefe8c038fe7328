/** One message: what the user wrote in a bubble, or what the agent did and said. */

import { motion } from 'motion/react';
import { memo, type ReactNode, use, useState } from 'react';
import type { FilePart, Message, TruncationInfo, TurnView } from '../../../shared/transcript.ts';
import { styleForWords } from '../../foundation/kit/endless-words.ts';
import { BreloMark } from '../../foundation/kit/mark.tsx';
import { MESSAGE_IN_ENTER } from '../../foundation/kit/motion.ts';
import { formatClockTime, formatDuration, formatTokens } from '../../rules/format.ts';
import { concatUserMessageText, partsOf } from '../../rules/parts.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import { isRenderableRow, type LayoutBlock } from '../../stream/layout-blocks.ts';
import { pastVerbFor, turnFailureOf } from '../../stream/turns.ts';
import { Linkified } from '../text/links.tsx';
import { ToolGroupRow } from '../tools/group.tsx';
import { DisclosureChevron } from '../tools/tool-card.tsx';
import { NoteOfMessage } from '../voice/in-rows.tsx';
import { useArrival } from './arrival.ts';
import { AssistantPart } from './assistant-part.tsx';
import { hasMedia, type LiveEmbeds, NO_EMBEDS } from './embeds.ts';
import { GuestsContext } from './guests.ts';
import styles from './message-row.module.css';
import { RowEmbeds } from './row-embeds.tsx';

/**
 * The name carries no slash: the row puts it in front itself. An inline command comes from
 * commandInfoOf with empty arguments, because the message's text still holds them. A command that
 * isn't inline brings its own, and the command bar shows them.
 */
export interface CommandInfo {
  name: string;
  arguments: string;
  /** The user typed the command into the text itself. */
  inline: boolean;
}

/**
 * The id goes to useArrival, together with whether the row enters at all.
 */
interface MessageBubbleProps {
  id: string;
  entering?: boolean;
  children?: ReactNode;
}

/**
 * Only a bubble that arrives is a motion.div and gets the props of MESSAGE_IN_ENTER; spreading
 * false into a plain div adds nothing. The two are different element types to React, so a change
 * of arrives while the bubble is shown would mount its children anew.
 */
export function MessageBubble({ id, entering = false, children }: MessageBubbleProps) {
  const arrives = useArrival(id, entering);
  const Box = arrives ? motion.div : 'div';
  return (
    <Box className={styles.bubble} {...(arrives && MESSAGE_IN_ENTER)}>
      {children}
    </Box>
  );
}

/**
 * The expandedText is the message's own text, which for such a command is what the agent received.
 */
interface UserCommandBarProps {
  name: string;
  args?: string;
  expandedText: string;
}

/** A command in one line. What the agent got in its place shows on request. */
const UserCommandBar = memo(function UserCommandBar({ name, args, expandedText }: UserCommandBarProps) {
  const [isOpen, setOpen] = useState(false);
  // Arguments that are nothing but blanks become an empty string, and no second code element is
  // drawn for them.
  const shownArgs = args?.trim();
  return (
    <div className={styles.command}>
      <button
        type="button"
        title={isOpen ? 'Collapse' : 'Show expanded prompt'}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <span aria-hidden="true">›</span>
        <DisclosureChevron open={isOpen} />
        <code className={styles.name}>/{name}</code>
        {shownArgs && <code className={styles.args}>{shownArgs}</code>}
      </button>
      {isOpen && (
        <pre>
          <Linkified text={expandedText} />
        </pre>
      )}
    </div>
  );
});

/** A data URL is the file itself, not its place. */
const placeOf = ({ url }: FilePart): string | undefined => (/^data:/i.test(url) ? undefined : url);

/**
 * Takes the given name, else the last piece of the URL, else the word "file". A URL that ends in
 * "shots/a.png" gives "a.png". A data URL has no place to take a name from, so without a filename
 * it ends as "file".
 */
const fileNameOf = (file: FilePart): string =>
  [file.filename, placeOf(file)?.split('/').at(-1)].find(isNonEmptyText) ?? 'file';

interface UserRowProps {
  message: Message;
  command: CommandInfo | null;
  entering: boolean;
}

/**
 * Files, text and voice note are drawn independently of each other: a message without text still
 * lists its files, and has neither command bar nor bubble. Text goes into exactly one of those
 * two, by whether there is a command that isn't inline.
 */
function UserRow({ message, command, entering }: UserRowProps) {
  // A guest may answer with null, which leaves the row without contents. Only undefined, also what
  // comes out when there is no userRow, leads on to the drawing below.
  const guest = use(GuestsContext).userRow?.(message);
  if (guest !== undefined) return guest;
  const { id } = message.info;
  const text = concatUserMessageText(message);
  const files = partsOf(message).filter(part => part.type === 'file');
  const token = command && `/${command.name}`;
  // With the command "review" and the text "/review now" the token is the first 7 characters, and
  // " now" goes on to Linkified. Text that doesn't begin with the token is shown whole, so nothing
  // is cut from it. The test for null also lets TypeScript take the token for a string wherever
  // isInline holds.
  const isInline = token !== null && command?.inline === true && text.startsWith(token);
  return (
    <>
      {files.length > 0 && (
        <ul className={styles.files}>
          {files.map(file => (
            <li key={file.id} title={placeOf(file) ?? fileNameOf(file)}>
              {fileNameOf(file)}
            </li>
          ))}
        </ul>
      )}
      {text && command && !command.inline && (
        <UserCommandBar name={command.name} args={command.arguments} expandedText={text} />
      )}
      {text && (!command || command.inline) && (
        <MessageBubble id={id} entering={entering}>
          {isInline && <span className={styles.token}>{token}</span>}
          <Linkified text={isInline ? text.slice(token.length) : text} paths />
        </MessageBubble>
      )}
      <NoteOfMessage messageId={id} />
    </>
  );
}

/**
 * The messageId only stands in as the seed of the verb when the turn has none.
 */
interface TurnFooterProps {
  messageId: string;
  turn: TurnView | null;
  truncation: TruncationInfo | null;
}

function TurnFooter({ messageId, turn, truncation }: TurnFooterProps) {
  // A missing turn and a missing duration both end as null, so the checks below compare with null
  // and a turn of 0 ms still gets its line. Tokens are tested for truth instead: 0 tokens are left
  // out.
  const { durationMs = null, tokens, verbSeedId } = turn ?? {};
  if (durationMs === null && !truncation) return null;
  return (
    <p className={styles.footer}>
      {durationMs !== null && (
        <>
          <BreloMark />
          <span className={styles.worked}>
            {pastVerbFor(verbSeedId ?? messageId)} for {formatDuration(durationMs)}
            {tokens ? ` · ${formatTokens(tokens)}` : ''}
          </span>
        </>
      )}
      {durationMs !== null && truncation && <i>·</i>}
      {truncation && (
        <span className={styles.truncation} title={truncation.hint}>
          ⚠ {truncation.label}
        </span>
      )}
    </p>
  );
}

interface MessageRowProps {
  message: Message;
  /** What an assistant's message is laid out in. */
  blocks: LayoutBlock[];
  showThinking: boolean;
  /** It comes in before the user's eyes. */
  entering?: boolean;
  /** The turn that the message ends. */
  turn?: TurnView | null;
  truncation?: TruncationInfo | null;
  command?: CommandInfo | null;
  embeds?: LiveEmbeds;
}

/**
 * The memo compares props by identity. Blocks, embeds and the message must keep their references
 * while nothing changes, or the row is drawn again; a message that is altered in place would not
 * be redrawn. The shared NO_EMBEDS serves the same end for a caller that passes no embeds.
 */
export const MessageRow = memo(function MessageRow({
  message,
  blocks,
  showThinking,
  entering = false,
  turn = null,
  truncation = null,
  command = null,
  embeds = NO_EMBEDS,
}: MessageRowProps) {
  const { id, role, time } = message.info;
  const failure = turnFailureOf(message.info);
  // Must agree with what is drawn below: the failure line, or a TurnFooter that doesn't return
  // null. A duration of 0 counts here as it does there.
  const hasFooter = failure !== null || truncation !== null || (turn?.durationMs ?? null) !== null;
  // These facts let a message without blocks have a row, for instance one that holds just a
  // picture.
  const facts = { blocks, hasFooter, hasMedia: hasMedia(message, embeds), hasWidget: embeds.widgets.has(id) };
  if (!isRenderableRow(message, facts)) return null;
  const hasEmbeds = facts.hasMedia || facts.hasWidget;
  return (
    <div
      className={styles.row}
      style={styleForWords(...partsOf(message).map(part => 'text' in part && part.text))}
      data-message-id={id}
      data-role={role}
      data-opens-with={hasEmbeds ? undefined : blocks[0]?.kind}
    >
      <span className={styles.speaker}>{role === 'user' ? 'You' : 'Agent'}</span>
      {time && <time className={styles.stamp}>{formatClockTime(time.created)}</time>}
      {role === 'user' ? (
        <UserRow message={message} command={command} entering={entering} />
      ) : (
        <>
          {hasEmbeds && <RowEmbeds message={message} embeds={embeds} />}
          {blocks.map(block =>
            block.kind === 'tools' ? (
              <Group key={block.group.id} {...block} showThinking={showThinking} entering={entering} />
            ) : (
              <AssistantPart
                key={block.part.id}
                part={block.part}
                showThinking={showThinking}
                entering={entering}
              />
            ),
          )}
          {failure && (
            <p className={styles.failure} title={failure}>
              ⚠ {failure}
            </p>
          )}
          <TurnFooter messageId={id} turn={turn} truncation={truncation} />
        </>
      )}
    </div>
  );
});

/**
 * Extract picks the member of LayoutBlock that has a group, so a block can be spread into the
 * props as it is.
 */
type GroupProps = Extract<LayoutBlock, { kind: 'tools' }> & { showThinking: boolean; entering: boolean };

/**
 * A component of its own because useArrival is a hook: called inside the map over the blocks, it
 * would run a different number of times as blocks come and go, which React forbids.
 */
const Group = ({ group, showThinking, entering }: GroupProps) => (
  <ToolGroupRow group={group} showThinking={showThinking} entering={useArrival(group.id, entering)} />
);
