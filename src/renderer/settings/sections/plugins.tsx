/*
 * Draws a row for each plugin in the polled registry, with its validity, step count, timeout and
 * inputs. While there are no rows to draw, one zone holds what listStandIn gives instead: an
 * error, a loader or the hint for an empty list. The button for the folder stands below in either
 * case, so it can be reached before any plugin exists.
 */
import type { PluginRegistryRow } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { MetaBadge, Pill } from '../../foundation/kit/labels.tsx';
import { Help, Literal, Zone } from '../page-parts.tsx';
import { pluginFigures, pluginInputs } from './extension-rules.ts';
import { listStandIn, usePolledList } from './polled-list.tsx';
import styles from './sections.module.css';

const NO_PLUGINS = (
  <>
    No plugins installed yet. The AI can author them with <Literal>plugin.write</Literal> when this toggle is
    on.
  </>
);

/**
 * Without the preload bridge or its method the whole chain stops and the click does nothing. A
 * rejection is swallowed, so a folder that can't be opened gives no message.
 */
const openFolder = () =>
  void getBreloPreload()
    ?.revealInFolder?.('~/.brelo/plugins')
    .catch(() => {});

/** What this machine has last told the box of its plugins. */
export function Plugins() {
  const list = usePolledList('plugins', 'name', () => boxApi().pluginsRegistry());
  // Null here means that there are rows; the loading, failed and empty cases are already settled
  // when the rows are mapped.
  const standIn = listStandIn(list, 'plugins', NO_PLUGINS);
  return (
    <>
      {standIn ? (
        <Zone>{standIn}</Zone>
      ) : (
        list.data?.map(plugin => (
          <Zone key={plugin.name}>
            <Plugin plugin={plugin} />
          </Zone>
        ))
      )}
      <Zone slim>
        <Button tone="default" onClick={openFolder}>
          Open plugins folder
        </Button>
      </Zone>
    </>
  );
}

function Plugin({ plugin }: { plugin: PluginRegistryRow }) {
  // An empty string when no input can be listed, which leaves out the whole line below.
  const inputs = pluginInputs(plugin.inputs);
  return (
    <div className={styles.plugin}>
      <div className={styles.headline}>
        <b>{plugin.name}</b>
        {plugin.valid ? (
          <Pill tone="ok">valid</Pill>
        ) : (
          <MetaBadge tone="danger">parse error: {plugin.error}</MetaBadge>
        )}
        <code>{pluginFigures(plugin)}</code>
      </div>
      {plugin.description && <p>{plugin.description}</p>}
      {inputs && (
        <Help>
          Inputs: <code>{inputs}</code>
        </Help>
      )}
    </div>
  );
}
