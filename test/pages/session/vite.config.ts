import type { Agents } from '../../box/agents/agents.ts';
import { workday } from '../../box/fixtures.ts';
import { pageWithBox } from '../config.ts';

/** With a model in every state that the menu knows. */
function manyModels(agents: Agents) {
  workday(agents);
  const { models } = agents.core.state;
  const [opus] = models;
  models.push(
    { ...opus!, id: 'claude-opus-4-7-fast', name: 'Claude Opus 4.7 Fast' },
    { ...opus!, id: 'claude-opus-3', name: 'Claude Opus 3', status: 'deprecated' },
    { providerID: 'mistral', id: 'codestral', name: 'Codestral' },
  );
}

/** The session header and the model menu. */
export default () => pageWithBox('session', manyModels);
