/*
 * Turns one tool part or patch part of a message into a card with a header and a body that opens.
 * ToolCall reads the part's loose state through guards, derives the header's argument, counts and
 * status from it, and hands the rest to TaskCard for a subagent or to ToolBody for other tools.
 * Each card keeps for itself whether it is open. PatchCard does the same for a plain list of
 * files.
 */
import { memo, use, useState } from 'react';
import type { PatchPart, ToolPart, ToolState } from '../../../shared/transcript.ts';
import { CardMount } from '../../foundation/kit/card-mount.tsx';
import { OutputWell } from '../../foundation/kit/layout.tsx';
import { countOf } from '../../rules/format.ts';
import { isFiniteNum, isNonEmptyText, isObj, listOf, recordOf, strOrNull } from '../../rules/values.ts';
import { extractSubagentInfo } from '../../stream/subagents.ts';
import { FileLink } from '../text/file-link.tsx';
import { ExplorerOwnerContext, usePathResolution } from '../text/resolve-paths.ts';
import { ToolBody } from './bodies.tsx';
import { failureOf, toolText } from './output.ts';
import { TaskCard } from './task-card.tsx';
import styles from './tool-call.module.css';
import { ToolCard } from './tool-card.tsx';
import { displayPath, toolArgPath } from './tool-path.ts';

/** "web_fetch" is called "WebFetch". */
const displayName = (tool: string): string =>
  tool
    .split(/[_-]/)
    .map(word => word.charAt(0).toUpperCase() + word.slice(1))
    .join('');

/**
 * In order of preference: the first of these inputs that holds text is shown.
 */
const FILE = ['filePath', 'file_path', 'path'];

/** By the tool's name without its case and its "_" and "-", in which versions of the chat engine differ. */
const TITLE_INPUTS = new Map([
  ['bash', ['command']],
  ['read', FILE],
  ['edit', FILE],
  ['write', FILE],
  ['grep', ['pattern']],
  ['glob', ['pattern']],
  ['task', ['description']],
  ['webfetch', ['url']],
  ['websearch', ['query']],
]);

/** What the call is about, in a few words of its own input. */
function toolTitle(tool: string, input: unknown): string | null {
  // Null leaves the header without an argument, as when the input isn't an object or the tool
  // isn't in the map.
  if (!isObj(input)) return null;
  const name = tool.toLowerCase().replace(/[_-]/g, '');
  if (name === 'todowrite') {
    if (!Array.isArray(input.todos)) return null;
    return `${input.todos.filter(todo => recordOf(todo).status !== 'completed').length} todos`;
  }
  const titles = TITLE_INPUTS.get(name)?.map(key => strOrNull(input[key]));
  return titles?.find(Boolean) ?? null;
}

/**
 * A side with zero is left out, so 0 added and 3 removed reads "−3" alone.
 */
const formatFileDiff = (additions: number, deletions: number) => (
  <span className={styles.counts}>
    {additions > 0 && <ins>+{additions}</ins>}
    {deletions > 0 && <del>−{deletions}</del>}
  </span>
);

/**
 * Metadata comes unchecked, so a missing or non-finite count is taken as 0.
 */
const countOr0 = (value: unknown): number => (isFiniteNum(value) ? value : 0);

interface ToolCallProps {
  part: ToolPart;
  /** Shows outputs whole. */
  verbose: boolean;
  defaultExpanded?: boolean;
}

/**
 * Under memo a card is drawn again only when a prop, its own state or a context it reads changes,
 * so a part must be replaced, not changed in place, for an update to show.
 */
export const ToolCall = memo(function ToolCall({ part, verbose, defaultExpanded = false }: ToolCallProps) {
  // defaultExpanded sets only the first state; a later change of the prop doesn't open or close
  // the card.
  const [isOpen, setOpen] = useState(defaultExpanded);
  const tool = part.tool || 'tool';
  const state: ToolState = recordOf(part.state);
  const { status, title, input, metadata } = state;
  const { diff, filediff } = recordOf(metadata);
  const { additions, deletions, patch } = recordOf(filediff);
  const [added, removed] = [countOr0(additions), countOr0(deletions)];
  const hasCounts = added !== 0 || removed !== 0;
  // Completed goes unsaid because the dot already tells it; others, such as "error", stand as a
  // word at the end of the line.
  const statusWord = status !== 'completed' && status;
  // The tool's own diff comes before the patch in filediff. A failed call ignores it when copying
  // and gives the text with the reason instead.
  const diffText = [diff, patch].find(text => typeof text === 'string') as string | undefined;
  const owner = use(ExplorerOwnerContext);
  const path = toolArgPath(tool, state);
  // A hook, so it runs on each render, even when the path is null.
  const found = usePathResolution(owner, path);
  const task = extractSubagentInfo(part);

  return (
    <ToolCard
      tone={status === 'completed' ? 'ok' : status === 'error' ? 'error' : 'running'}
      name={displayName(tool)}
      arg={isNonEmptyText(title) ? title : toolTitle(tool, input)}
      argPath={
        owner && path && found && <FileLink {...found} text={displayPath(path, owner.cwd)} owner={owner} />
      }
      inWords={tool === 'task'}
      meta={
        (hasCounts || statusWord) && (
          <>
            {hasCounts && formatFileDiff(added, removed)}
            {statusWord}
          </>
        )
      }
      copyText={tool === 'task' ? '' : (!failureOf(state) && diffText) || toolText(tool, state)}
      expanded={isOpen}
      onToggle={() => setOpen(!isOpen)}
    >
      <CardMount show={isOpen} k={part.id}>
        {task ? (
          <TaskCard task={task} state={state} showThinking={verbose} />
        ) : (
          <ToolBody tool={tool} state={state} diffText={diffText} verbose={verbose} />
        )}
      </CardMount>
    </ToolCard>
  );
});

export const PatchCard = memo(function PatchCard({ part }: { part: PatchPart }) {
  const [isOpen, setOpen] = useState(false);
  const files = listOf(part.files);
  // Nothing to open, so the card gets no toggle. This return must stay below useState, since hooks
  // have to run on each render.
  if (files.length === 0) return <ToolCard tone="ok" name="Patch" />;
  // The same text, one file to a line, is both shown and copied.
  const list = files.join('\n');
  return (
    <ToolCard
      tone="ok"
      name="Patch"
      arg={countOf(files.length, 'file')}
      inWords
      copyText={list}
      expanded={isOpen}
      onToggle={() => setOpen(!isOpen)}
    >
      <CardMount show={isOpen} k={part.id}>
        <OutputWell variant="attached">{list}</OutputWell>
      </CardMount>
    </ToolCard>
  );
});
