/** How the list draws a row, and what stands before the first. */
import { type ComponentProps, memo, useImperativeHandle, useLayoutEffect, useMemo, useRef } from 'react';
import type { Components } from 'react-virtuoso';
import type { SlashCommand } from '../../../shared/chat.ts';
import type { Message, TruncationInfo } from '../../../shared/transcript.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import type { TranscriptLayout } from '../../stream/layout.ts';
import type { LayoutBlock } from '../../stream/layout-blocks.ts';
import { BackgroundRunCards } from '../tools/job-cards.tsx';
import type { BackgroundCard, CardAnchors } from '../tools/jobs.ts';
import { useBlankNet } from './blank.ts';
import type { LiveEmbeds } from './embeds.ts';
import { MessageRow } from './message-row.tsx';
import { commandInfoOf } from './rows.ts';
import { type TailContext, TranscriptTail } from './tail.tsx';
import styles from './transcript.module.css';

const NO_BLOCKS: LayoutBlock[] = [];

export interface ListContext extends TailContext {
  rows: Message[];
  firstIndex: number;
  layout: TranscriptLayout;
  truncations: ReadonlyMap<string, TruncationInfo>;
  executed: ReadonlyMap<string, { name: string; arguments: string }>;
  boxCommands: readonly SlashCommand[];
  entering: ReadonlySet<string>;
  anchors: CardAnchors;
  embeds: LiveEmbeds;
  /** Its head has or had the button, and keeps the room for it: what is read must not move when it goes. */
  isLong: boolean;
  showLoadEarlier: boolean;
  loadingEarlier: boolean;
  onLoadEarlier: () => void;
  keepToTail: () => void;
  /** Draws the list as if it were new. */
  beginAnew: () => void;
}

interface LoadEarlierHeaderProps {
  showLoadEarlier: boolean;
  loadingEarlier: boolean;
  onLoadEarlier: () => void;
}

export const LoadEarlierHeader = ({
  showLoadEarlier,
  loadingEarlier,
  onLoadEarlier,
}: LoadEarlierHeaderProps) =>
  showLoadEarlier && (
    <div className={styles.earlier}>
      <Button tone="default" disabled={loadingEarlier} onClick={onLoadEarlier}>
        {loadingEarlier ? 'Loading…' : 'Load earlier messages'}
      </Button>
    </div>
  );

interface RowListProps extends ComponentProps<'div'> {
  context: ListContext;
}

/** The view keeps to the tail only while the rows are at most this much higher than the list knows. */
const UNMEASURED_MAX_PX = 600;

const unmeasuredHeight = (list: Element | null): number =>
  [...(list?.children ?? [])].reduce(
    (sum, row) => sum + row.clientHeight - Number(row.getAttribute('data-known-size')),
    0,
  );

function RowList({ className, context, ref, ...props }: RowListProps) {
  const list = useRef<HTMLDivElement>(null);
  useImperativeHandle(ref, () => list.current!, []);
  // Rows are measured only when they are there: without this, the list's first ones would be seen on its way to the tail.
  // Not so with a huge row: scrolled past the end it knows, the list lets all rows go unmeasured, again and again.
  useLayoutEffect(() => {
    if (unmeasuredHeight(list.current) <= UNMEASURED_MAX_PX) context.keepToTail();
  });
  useBlankNet(list, context.beginAnew);
  return <div {...props} ref={list} className={classes(className, styles.column)} />;
}

export const LIST: Components<Message, ListContext> = {
  Header: ({ context }) => (
    <div className={classes(styles.column, styles.head, context.isLong && styles.roomy)}>
      <LoadEarlierHeader {...context} />
    </div>
  ),
  List: RowList,
  // Leaves out the list's own style, which switches off scroll anchoring: the reader's place must hold when a row above
  // it grows.
  Item: ({ item: _, context: __, style: ___, ...props }) => <div {...props} />,
  Footer: TranscriptTail,
};

interface RowProps
  extends Pick<ComponentProps<typeof MessageRow>, 'message' | 'blocks' | 'showThinking' | 'embeds'> {
  entering: boolean;
  startsTurn: boolean;
  truncation: TruncationInfo | undefined;
  executed: { name: string; arguments: string } | undefined;
  boxCommands: readonly SlashCommand[];
  cards: BackgroundCard[] | undefined;
}

const Row = memo(function Row({
  message,
  startsTurn,
  truncation,
  executed,
  boxCommands,
  cards,
  ...row
}: RowProps) {
  const command = useMemo(
    () => (message.info.role === 'user' ? commandInfoOf(message, executed, boxCommands) : null),
    [message, executed, boxCommands],
  );
  return (
    <div className={classes(styles.row, startsTurn && styles.turn)}>
      <ErrorBoundary data={[message, row.blocks, truncation]}>
        <MessageRow
          message={message}
          turn={message.view?.turn}
          truncation={truncation ?? message.view?.truncation}
          command={command}
          {...row}
        />
      </ErrorBoundary>
      {cards && (
        <ErrorBoundary data={cards}>
          <BackgroundRunCards cards={cards} />
        </ErrorBoundary>
      )}
    </div>
  );
});

export function drawRow(index: number, message: Message, context: ListContext) {
  const { id, role } = message.info;
  const before = context.rows[index - context.firstIndex - 1];
  return (
    <Row
      message={message}
      blocks={context.layout.blocksByMessage.get(id) ?? NO_BLOCKS}
      showThinking={context.showThinking}
      embeds={context.embeds}
      entering={context.entering.has(id)}
      // While the transcript's beginning isn't loaded, the first prompt is drawn as if a message stood before it.
      startsTurn={before ? before.info.role !== role : context.isLong && role === 'user'}
      truncation={context.truncations.get(id)}
      executed={context.executed.get(id)}
      boxCommands={context.boxCommands}
      cards={context.anchors.get(id)}
    />
  );
}
