/*
 * Shows the tools the box has observed, with their use, vitality, access and probes. The view
 * reads the registry through a wrapper that also tells failures in a toast, then picks between an
 * unread notice, an empty-list line and one block per tool. The blocks get the current time passed
 * in and leave the wording of vitality and probes to shared helpers.
 */
import type { ToolIntegration } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs, useAgeTick } from '../../foundation/clock.ts';
import { Pill, Tag } from '../../foundation/kit/labels.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { countOf } from '../../rules/format.ts';
import { Section } from '../frame.tsx';
import styles from './page.module.css';
import { Faint, Page, Unread } from './page.tsx';
import { toldRead } from './telling.ts';
import { probesText, twoDecimals, vitalityText } from './wording.ts';

/**
 * Only roles whose raw value would not read well are listed; the others are shown as they come.
 */
const ROLE_LABELS = new Map([
  ['both', 'workflow + data source'],
  ['data-source', 'data source'],
  ['dead', 'dead — candidates for retirement'],
]);

/**
 * Wrapped once at module level, so the view passes the same function at every render. A failure is
 * told as "Couldn't load the tool registry" and thrown on, so the read still ends as failed.
 */
const readTools = toldRead('the tool registry', async () => (await boxApi().ctoToolsGet()).tools);

export function ToolIntegrationsView({ onBack }: { onBack: () => void }) {
  const read = useRead('cto-tools', readTools);
  useAgeTick();
  // An error wins over data still held from an earlier read, so the notice replaces the list. Null
  // means unread or failed, while an empty array means read with nothing found; the branches below
  // depend on that difference.
  const tools = read.error ? null : read.data;
  return (
    <Page title="Tool integrations" onBack={onBack}>
      {!tools && <Unread what="the tool registry" {...read} />}
      {tools?.length === 0 && (
        <Faint>No external tools observed yet — they appear here as evidence accumulates.</Faint>
      )}
      {tools && tools.length > 0 && (
        <Section>
          {tools.map(tool => (
            <ToolBlock key={tool.tool} tool={tool} now={nowMs()} />
          ))}
        </Section>
      )}
      {tools && (
        <p className={styles.small}>
          A key in the secret store grants the CTO full access to the matching tool; deleting the key revokes
          it, and features that depended on it simply narrow. Dead-flagged tools have prior engagement but no
          live engagement or vitality; candidates for retirement.
        </p>
      )}
    </Page>
  );
}

function ToolBlock({ tool, now }: { tool: ToolIntegration; now: number }) {
  // An unlisted role falls back to its raw value, and an empty one draws no tag. The choice of
  // pill or tag tests the raw role, not this label, so the wording can change freely.
  const role = ROLE_LABELS.get(tool.derivedRole) ?? tool.derivedRole;
  // The access line depends on `accessKey` alone. Without one, the hint builds an example name
  // from the tool's id: "abc" gives ABC_TOKEN.
  return (
    <div className={styles.lines}>
      <div className={styles.between}>
        <div className={styles.wrap}>
          <span className={styles.name}>{tool.displayName}</span>
          <Tag size="sm">
            <span className={styles.capitals}>{tool.status}</span>
          </Tag>
          {tool.derivedRole === 'dead' ? (
            <Pill tone="accent">{role}</Pill>
          ) : (
            role && <Tag size="sm">{role}</Tag>
          )}
        </div>
        <span className={styles.small}>
          {countOf(tool.uses, 'use')} · {tool.weeksActive} wk active · ewma {twoDecimals(tool.ewmaPerWeek)}/wk
        </span>
      </div>
      <div className={styles.small}>
        <p>vitality: {vitalityText(tool, now)}</p>
        {tool.accessKey ? (
          <p>
            access: granted by secret <b className={styles.mono}>{tool.accessKey}</b> — delete that secret to
            revoke
          </p>
        ) : (
          <p>
            access: none — add a secret named for this tool (e.g. {tool.tool.toUpperCase()}_TOKEN) to grant it
          </p>
        )}
        <p>probes: {probesText(tool, now)}</p>
      </div>
    </div>
  );
}
