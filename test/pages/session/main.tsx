/*
 * Draws the session header in several widths and fill levels, and the model picker twice, against
 * a paired box. The module waits for the box at top level, then takes one session id from the
 * store and gives it to every header and picker. The header's figures are constants, while the
 * pickers read the catalog and write a choice for that session. `?built` fills in the header's
 * `handoff`.
 */
import { useState } from 'react';
import { useModelCatalog } from '../../../src/renderer/foundation/model-catalog.ts';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { SessionHeader } from '../../../src/renderer/header/session-header.tsx';
import { migrateModelPrefs } from '../../../src/renderer/models/migrate-prefs.ts';
import { ModelPicker, type RoutedNotice } from '../../../src/renderer/models/model-picker.tsx';
import { setSessionChoice, useSessionModelChoice } from '../../../src/renderer/models/session-choice.ts';
import { modelFromChoice, resolveActiveModel, shortModelName } from '../../../src/renderer/rules/models.ts';
import type { ContextPayload } from '../../../src/shared/chat.ts';
import { connect, draw, query } from '../page.tsx';
import styles from './session.module.css';

// Has to finish first: the lines below read the projects that its refresh brings into the store.
await connect();
// Not awaited, so the page is drawn whether or not this has finished.
void migrateModelPrefs();
const project = useStore.getState().projects[0]!;
/**
 * Takes the first window that has a session. If the project had none, reading the id on the next
 * line would throw.
 */
const shownWindow = project.windows.find(({ opencodeSessionId }) => opencodeSessionId)!;
const sessionId = shownWindow.opencodeSessionId!;

/**
 * The figures agree with each other: 6,100 + 8,000 + 61,900 = 76,000 tokens, which is 38% of
 * 200,000. The segments are rounded shares of the same limit, 31 + 4 + 3 = 38. Change one and the
 * others have to follow.
 */
const warm: ContextPayload = {
  freshInput: 6100,
  cacheWrite: 8000,
  cacheRead: 61_900,
  totalInput: 76_000,
  pct: 38,
  hasLimit: true,
  limit: 200_000,
  segments: [
    { kind: 'cacheRead', pct: 31 },
    { kind: 'cacheWrite', pct: 4 },
    { kind: 'fresh', pct: 3 },
  ],
};
/**
 * Keeps the limit of `warm`: 12,000 + 18,000 + 132,000 = 162,000, or 81% of 200,000, split into 66
 * + 9 + 6.
 */
const full: ContextPayload = {
  ...warm,
  freshInput: 12_000,
  cacheWrite: 18_000,
  cacheRead: 132_000,
  totalInput: 162_000,
  pct: 81,
  segments: [
    { kind: 'cacheRead', pct: 66 },
    { kind: 'cacheWrite', pct: 9 },
    { kind: 'fresh', pct: 6 },
  ],
};
/**
 * Idle for 65 minutes, in milliseconds.
 */
const cold = { isStale: true, idleMs: 3_900_000, staleTokens: 148_000 };

/**
 * Returns the handler, so `log('fork')` in the markup prints nothing until the header calls it.
 */
const log = (what: string) => () => console.log(what);
/**
 * Stays pending for 1.5 s, so that a state of waiting has time to show.
 */
const later = () => new Promise(resolve => setTimeout(resolve, 1500));

const Header = ({ context, isCold = false }: { context: ContextPayload; isCold?: boolean }) => (
  <SessionHeader
    sessionId={sessionId}
    branch="feat/billing"
    breadcrumb={{ project: 'infra', window: 'Deploy billing service' }}
    ctxBreakdown={context}
    staleCache={isCold ? cold : null}
    modelName="Opus 4.7 (last reply's model)"
    hasSession
    handoff={
      query.has('built')
        ? {
            previous: [
              { id: 'a', kind: 'previous', title: 'Plan the billing split' },
              { id: 'b', kind: 'branched-from', title: 'Invoice research, the second part of it' },
            ],
            onOpenPrevious: log('previous'),
            onHandOff: later,
          }
        : undefined
    }
    mode="chat"
    onModeChange={log('mode')}
    availableLaunchers={[
      { id: 'claude', label: 'Claude' },
      { id: 'codex', label: 'Codex' },
    ]}
    onFork={log('fork')}
    onCompact={log('compact')}
    onClear={log('clear')}
    onDelete={log('delete')}
    onToggleArtifacts={log('artifacts')}
  />
);

const routed: RoutedNotice = {
  reason: 'strong at code · first turn',
  incumbent: { providerID: 'openai', modelID: 'gpt-5.4' },
};

/** Does with a choice what the composer does. */
function Picker({ notice }: { notice?: RoutedNotice }) {
  const { models, defaultModel } = useModelCatalog();
  const choice = useSessionModelChoice(sessionId);
  // The count itself is not read. Raising it renders this picker again after `setSessionChoice`,
  // so that the hook above reads the new choice.
  const [, redraw] = useState(0);
  const override = modelFromChoice(choice, null);
  // Every way to choose ends here, as one of three kinds: a model, the server's default when
  // `onSelect` brings no model, or auto.
  const set = (next: typeof choice) => {
    setSessionChoice(sessionId, next);
    redraw(count => count + 1);
  };
  return (
    <ModelPicker
      models={models}
      modelOverride={override}
      defaultModel={defaultModel}
      labelOverride={shortModelName(resolveActiveModel(models, override, defaultModel)?.name)}
      onOptInModel={key => void useStore.getState().optInModel(key)}
      onSelect={model => set(model ? { kind: 'model', model } : { kind: 'server-default' })}
      onSelectEffort={model => set({ kind: 'model', model })}
      auto={choice.kind === 'auto'}
      onSelectAuto={() => set({ kind: 'auto' })}
      routed={notice}
      onRoutedUndone={log('undone')}
    />
  );
}

// The header appears at full width, then at 560, 420 and 360 px, and once at 419, a pixel below
// one of those, without a limit or percentage. Only the second picker gets the routed notice.
draw(
  <main className={styles.page}>
    <Header context={warm} />
    <Header context={full} isCold />
    {[560, 420, 360].map(width => (
      <div key={width} style={{ width }}>
        <Header context={full} isCold />
      </div>
    ))}
    <div style={{ width: 419 }}>
      <Header context={{ ...warm, hasLimit: false, pct: null }} />
    </div>
    <div className={styles.chips}>
      <Picker />
    </div>
    <div className={styles.chips} style={{ width: 360 }}>
      <Picker notice={routed} />
    </div>
  </main>,
);
