/** What an opened tool call shows: as much as is worth reading in a chat, and all of it when `verbose`. */
import { type ReactNode, useState } from 'react';
import type { ToolState } from '../../../shared/transcript.ts';
import { CopyButton } from '../../foundation/kit/copy-button.tsx';
import { OutputWell } from '../../foundation/kit/layout.tsx';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import { countOf } from '../../rules/format.ts';
import { resolveToolOutput, trimOutputEdges } from '../../rules/text.ts';
import { recordOf, textIn } from '../../rules/values.ts';
import { Linkified } from '../text/links.tsx';
import styles from './bodies.module.css';
import { UnifiedDiff } from './diff.tsx';
import { countFinds, countLines, failureOf, inkedLinesOf, readContent, toolText } from './output.ts';

const BASH_LINES = 5;
const GLOB_LINES = 10;
const FETCH_LINES = 15;
/** A few lines can still be long: a data file or a script is often a single one. */
const WELL_MAX_HEIGHT = 480;
/** Looking through more characters for links would hold up the page. */
const LINKED_MAX = 50_000;

const linesOf = (text: string): string[] => (text.trim() === '' ? [] : trimOutputEdges(text).split('\n'));

/** One text for all lines: a long output has thousands. The last break keeps an empty last line's height. */
function Lines({ lines }: { lines: string[] }) {
  const text = `${lines.join('\n')}\n`;
  return lines.length > 0 && <div>{text.length > LINKED_MAX ? text : <Linkified text={text} />}</div>;
}

const inputText = ({ input }: ToolState, key: string): string => textIn(recordOf(input)[key]);

/** The output's end. */
function ConnectorOutput({ body, maxLines }: { body: string; maxLines?: number }) {
  const lines = linesOf(body);
  if (lines.length === 0) return null;
  const hidden = maxLines === undefined ? 0 : Math.max(0, lines.length - maxLines);
  return (
    <OutputWell variant="attached" maxHeight={maxLines === undefined ? undefined : WELL_MAX_HEIGHT}>
      {hidden > 0 && (
        <div className={styles.quiet}>… {countOf(hidden, 'earlier line')} (ctrl+o to expand)</div>
      )}
      <Lines lines={lines.slice(hidden)} />
    </OutputWell>
  );
}

interface CollapsibleLinesProps {
  lines: string[];
  maxLines: number;
  header?: ReactNode;
}

/** The output's beginning, and a way to the rest. */
function CollapsibleLines({ lines, maxLines, header }: CollapsibleLinesProps) {
  const [isWhole, setWhole] = useState(false);
  if (lines.length === 0 && !header) return null;
  const hidden = isWhole ? 0 : Math.max(0, lines.length - maxLines);
  return (
    <OutputWell variant="attached" maxHeight={WELL_MAX_HEIGHT}>
      {header && <div className={styles.quiet}>{header}</div>}
      <Lines lines={hidden > 0 ? lines.slice(0, maxLines) : lines} />
      {hidden > 0 && (
        <button type="button" className={styles.more} onClick={() => setWhole(true)}>
          + {countOf(hidden, 'more line')}
        </button>
      )}
    </OutputWell>
  );
}

const CollapsedNotice = ({ children }: { children: ReactNode }) => (
  <OutputWell variant="attached">
    <div className={styles.quiet}>{children}</div>
  </OutputWell>
);

interface OutputBodyProps {
  state: ToolState;
  verbose: boolean;
}

const BashBody = ({ state, verbose }: OutputBodyProps) => (
  <ConnectorOutput body={toolText('bash', state)} maxLines={verbose ? undefined : BASH_LINES} />
);

function ReadBody({ state, verbose }: OutputBodyProps) {
  const body = readContent(resolveToolOutput(state));
  if (verbose) return <ConnectorOutput body={body} />;
  return <CollapsedNotice>Read {countOf(countLines(body), 'line')} (ctrl+o to expand)</CollapsedNotice>;
}

function GlobBody({ state }: { state: ToolState }) {
  const pattern = inputText(state, 'pattern');
  const output = textIn(state.output);
  const count = countFinds(state, 'count', output);
  const header = pattern && (
    <>
      pattern <b className={styles.pattern}>{pattern}</b> · {countOf(count, 'match', 'matches')}
    </>
  );
  return (
    <CollapsibleLines lines={count > 0 ? inkedLinesOf(output) : []} maxLines={GLOB_LINES} header={header} />
  );
}

function GrepBody({ state, verbose }: OutputBodyProps) {
  const pattern = inputText(state, 'pattern');
  const output = resolveToolOutput(state);
  if (verbose) return <ConnectorOutput body={inkedLinesOf(output).join('\n')} />;
  return (
    <CollapsedNotice>
      {pattern && (
        <>
          Searched <span className={styles.searched}>{pattern}</span> ·{' '}
        </>
      )}
      {countOf(countFinds(state, 'matches', output), 'hit')} (ctrl+o to expand)
    </CollapsedNotice>
  );
}

function WebFetchBody({ state }: { state: ToolState }) {
  const url = inputText(state, 'url');
  const header = url && (
    <>
      <span className={styles.sign}>→ </span>
      <ExternalLink href={url}>{url}</ExternalLink>
    </>
  );
  return (
    <CollapsibleLines lines={linesOf(resolveToolOutput(state))} maxLines={FETCH_LINES} header={header} />
  );
}

/** The output of a tool that has no view of its own. */
export const ToolOutput = ({ text, copy }: { text: string; copy?: boolean }) => (
  <div className={styles.output}>
    <OutputWell variant="attached" maxHeight={WELL_MAX_HEIGHT}>
      <Lines lines={linesOf(text)} />
    </OutputWell>
    {copy && <CopyButton text={text} className={styles.copy} />}
  </div>
);

interface ToolBodyProps {
  tool: string;
  state: ToolState;
  diffText?: string;
  verbose: boolean;
}

export function ToolBody({ tool, state, diffText, verbose }: ToolBodyProps) {
  // A change that failed was never made: its reason matters, not its lines.
  if (diffText && !failureOf(state)) return <UnifiedDiff text={diffText} />;
  const output = toolText(tool, state);
  const isAtWork = state.status === 'pending' || state.status === 'running';
  // A search that goes on hasn't found "0 matches".
  if (!output && isAtWork) return null;
  switch (tool) {
    case 'bash':
      return <BashBody state={state} verbose={verbose} />;
    case 'todowrite':
    case 'todo_write':
      return null;
  }
  // What a failed call says is the reason, not a file's lines or a search's hits.
  if (state.status === 'error') return output && <ToolOutput text={output} />;
  switch (tool) {
    case 'read':
      return <ReadBody state={state} verbose={verbose} />;
    case 'glob':
      return <GlobBody state={state} />;
    case 'grep':
      return <GrepBody state={state} verbose={verbose} />;
    case 'webfetch':
    case 'web_fetch':
      return <WebFetchBody state={state} />;
    default:
      return output && <ToolOutput text={output} />;
  }
}
