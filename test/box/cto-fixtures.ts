/** Boxes to try the overseeing agent on, beside its busy day in `workday`. */
import type { Agents } from './agents/agents.ts';
import { busyCto } from './cto-desk.ts';
import { strainBudget } from './cto-details-fixture.ts';
import { addProject, workday } from './fixtures.ts';
import { bash } from './script.ts';

/** It has nothing to tell. Without a project the window wouldn't show it at all. */
export function quietCto(agents: Agents): void {
  addProject(agents, 'infra', 'main', ['Rotate database keys']);
}

/** A full desk and no other work, so that all of it can be cleared. */
export function ctoToClear(agents: Agents): void {
  const { core } = agents;
  const [, deploy] = addProject(agents, 'infra', 'main', ['Rotate database keys', 'Deploy billing service']);
  core.past = Date.now() - 60_000;
  agents.ask(deploy!, 'Migrate staging.', [
    bash('npm run migrate', 'done\n', { needs: { permission: 'bash' } }),
    { say: 'Staging is migrated.\n' },
  ]);
  core.past = null;
  busyCto(core, deploy!);
}

/** The budget is used up while it still reads the history. */
export function thriftyCto(agents: Agents): void {
  const { core } = agents;
  workday(agents);
  strainBudget(core);
  const backfill = { active: true, total: 200, done: 50, startedAt: core.now() - 600_000 };
  Object.assign(core.state.cto, { dot: 'thrifty', thriftyReason: 'cap_hit', backfill });
}
