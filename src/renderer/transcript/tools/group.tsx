/** Calls of tools under one line. The box says which belong together, and `stream/layout.ts` gathers them. */
import { motion } from 'motion/react';
import { memo, useCallback, useState } from 'react';
import { create } from 'zustand';
import { ofBox } from '../../foundation/box-left.ts';
import { CardMount } from '../../foundation/kit/card-mount.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { MESSAGE_IN_ENTER } from '../../foundation/kit/motion.ts';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import type { ToolGroup } from '../../stream/layout-blocks.ts';
import styles from './group.module.css';
import { PatchCard, ToolCall } from './tool-call.tsx';
import { DisclosureChevron } from './tool-card.tsx';

const TOOL_DETAILS_UPDATE_NOTE = 'Update your box to see tool details';

/**
 * The open groups, for as long as the page lives: rows come and go as the transcript scrolls, and a group moves
 * from the working line into its message when the turn ends.
 */
const useExpanded = ofBox(create<ReadonlySet<string>>(() => new Set()));

export function setGroupExpanded(id: string, open: boolean): void {
  const expanded = new Set(useExpanded.getState());
  if (expanded.has(id) === open) return;
  if (open) expanded.add(id);
  else expanded.delete(id);
  useExpanded.setState(expanded, true);
}

export function useGroupExpanded(id: string | undefined): [open: boolean, toggle: () => void] {
  const isOpen = useExpanded(expanded => id !== undefined && expanded.has(id));
  const toggle = useCallback(() => {
    if (id !== undefined) setGroupExpanded(id, !useExpanded.getState().has(id));
  }, [id]);
  return [isOpen, toggle];
}

/** Calls whose cards are first drawn open. */
export const openAtFirst = ofBox(new Set<string>());

interface ToolActivityListProps {
  group: ToolGroup;
  showThinking: boolean;
}

export const ToolActivityList = memo(function ToolActivityList({
  group: { items, view, fallback },
  showThinking,
}: ToolActivityListProps) {
  return (
    <div className={styles.list}>
      {fallback && <UpdateBoxNote text={TOOL_DETAILS_UPDATE_NOTE} />}
      {items.map(part => {
        if (part.type === 'patch') return <PatchCard key={part.id} part={part} />;
        if (part.type !== 'tool') return null;
        const isOpenAtFirst = view.calls === 1 || openAtFirst.has(part.id);
        return <ToolCall key={part.id} part={part} verbose={showThinking} defaultExpanded={isOpenAtFirst} />;
      })}
    </div>
  );
});

interface ToolGroupRowProps extends ToolActivityListProps {
  /** The row arrives before the user's eyes. */
  entering?: boolean;
}

export const ToolGroupRow = memo(function ToolGroupRow({
  group,
  showThinking,
  entering = false,
}: ToolGroupRowProps) {
  const [isOpen, toggle] = useGroupExpanded(group.id);
  const { tone, label, failed } = group.view;
  // Most rows only scroll by, and do without what moves the others.
  const [arrives] = useState(entering);
  const Box = arrives ? motion.div : 'div';
  return (
    <Box className={styles.group} {...(arrives && MESSAGE_IN_ENTER)}>
      <button
        type="button"
        className={styles.line}
        title={isOpen ? 'Hide tool calls' : 'Show tool calls'}
        aria-expanded={isOpen}
        onClick={toggle}
      >
        <StatusDot tone={tone} />
        <span className={styles.label}>{label}</span>
        {failed > 0 && <span className={styles.failed}>· {failed} failed</span>}
        <DisclosureChevron open={isOpen} />
      </button>
      <CardMount show={isOpen} k={group.id}>
        <ToolActivityList group={group} showThinking={showThinking} />
      </CardMount>
    </Box>
  );
});
