/** The repositories that the box has found, and the workspaces that are made of them. */
import { createStore } from 'zustand/vanilla';
import type { BoxReply, ProbedRepo } from '../../shared/box-calls.ts';
import { installedApi } from '../foundation/api.ts';
import { creationFailureText } from '../foundation/created-session.ts';
import { beginLanding } from '../foundation/landing.ts';
import { useStore } from '../foundation/store/store.ts';
import { basename, homeRelativePath } from '../rules/paths.ts';
import type { PlaceOrProject } from '../rules/place.ts';
import { createProject } from './create.ts';
import { tellElsewhere } from './start-session.ts';

type Probe = BoxReply<'forge:probe'>;

export interface RowProgress {
  phase: 'queued' | 'creating' | 'ready' | 'error';
  error?: string;
}

export interface SetupFields {
  probe: 'pending' | 'done' | 'failed';
  repos: readonly ProbedRepo[];
  github: Probe['cli'];
  homeDir: string | null;
  proposedRoot: string;
  ticked: ReadonlySet<string>;
  /** The clone panel stands in the list's place. */
  cloning: boolean;
  /** By path, for the rows that are or were being set up. Null until some are. */
  progress: Readonly<Record<string, RowProgress>> | null;
}

export const isSettled = (progress: SetupFields['progress']): boolean =>
  Object.values(progress ?? {}).every(({ phase }) => phase === 'ready' || phase === 'error');

export const hasFailed = (progress: SetupFields['progress']): boolean =>
  Object.values(progress ?? {}).some(({ phase }) => phase === 'error');

export const tickedRepos = ({ repos, ticked }: Pick<SetupFields, 'repos' | 'ticked'>): ProbedRepo[] =>
  repos.filter(({ path }) => ticked.has(path));

/** What the first screen shows while, and after, the box looks for repositories. */
export function zeroStateMode({
  probe,
  repos,
}: Pick<SetupFields, 'probe' | 'repos'>): 'scanning' | 'degraded' | 'list' | 'fresh' {
  if (probe === 'pending') return 'scanning';
  if (probe === 'failed') return 'degraded';
  return repos.length > 0 ? 'list' : 'fresh';
}

export function describeRepoRow(
  { path, branch, originUrl }: Pick<ProbedRepo, 'path' | 'branch' | 'originUrl'>,
  home: string | null,
): string {
  const place = branch ? `⎇ ${branch}` : 'no branch';
  return originUrl ? place : `${place} · ${homeRelativePath(path, home)} · no remote`;
}

export class WorkspaceSetup {
  readonly store = createStore<SetupFields>(() => ({
    probe: 'pending',
    repos: [],
    github: null,
    homeDir: null,
    proposedRoot: '',
    ticked: new Set(),
    cloning: false,
    progress: null,
  }));
  /** In the order they were made. */
  private created: PlaceOrProject[] = [];
  private scans = 0;

  constructor(private readonly draftId: string) {}

  get fields(): SetupFields {
    return this.store.getState();
  }

  /** What was found before stays until there is a newer answer. */
  async scan(): Promise<void> {
    if (this.fields.progress) return;
    this.scans += 1;
    const scan = this.scans;
    if (this.fields.probe === 'failed') this.store.setState({ probe: 'pending' });
    const reply = await installedApi()
      .forgeProbe?.()
      .catch(() => null);
    if (scan !== this.scans || this.fields.progress) return;
    if (reply) {
      const { repos = [], cli: github = null, homeDir = null, proposedRoot = '' } = reply;
      this.store.setState({ probe: 'done', repos, github, homeDir, proposedRoot });
    } else if (this.fields.probe === 'pending') this.store.setState({ probe: 'failed' });
  }

  toggle = (path: string): void =>
    this.store.setState(({ ticked }) => {
      const next = new Set(ticked);
      if (!next.delete(path)) next.add(path);
      return { ticked: next };
    });

  setCloning = (cloning: boolean): void => this.store.setState({ cloning });

  setUp = (): Promise<void> => this.createAll(tickedRepos(this.fields));

  /** Folders that have just been cloned join the list, and become workspaces without another question. */
  setupCloned = (folders: string[]): Promise<void> => {
    const cloned = [...new Set(folders)].map(path => ({ path, name: basename(path) }));
    const others = this.fields.repos.filter(({ path }) => !folders.includes(path));
    this.store.setState({ cloning: false, probe: 'done', repos: [...others, ...cloned] });
    // The clones may have taken minutes: only whoever still looks at the draft waits for them.
    const isAwaited = useStore.getState().activeDraftId === this.draftId;
    return this.createAll(cloned, isAwaited ? beginLanding() : () => false);
  };

  /** One after the other, in the rows' order. */
  private async createAll(chosen: ProbedRepo[], land = beginLanding()): Promise<void> {
    if (chosen.length === 0 || this.fields.progress) return;
    // Else the screen would go with the draft as soon as an empty box has its first project.
    useStore.getState().updateDraft(this.draftId, { submitting: true });
    this.store.setState({
      progress: Object.fromEntries(chosen.map(({ path }) => [path, { phase: 'queued' }])),
    });
    for (const { path } of chosen) await this.create(path);
    this.finishWhenAllAreReady(land);
  }

  retry = async (path: string): Promise<void> => {
    const land = beginLanding();
    await this.create(path);
    this.finishWhenAllAreReady(land);
  };

  finish = (land = beginLanding()): void => {
    const [first] = this.created;
    if (first) land(first);
    useStore.getState().dismissDraft(this.draftId);
  };

  private finishWhenAllAreReady(land: ReturnType<typeof beginLanding>): void {
    const { progress } = this.fields;
    if (!isSettled(progress)) return;
    if (hasFailed(progress))
      tellElsewhere(this.draftId, 'Not every workspace was set up. The new session in the sidebar says why.');
    else this.finish(land);
  }

  private async create(path: string): Promise<void> {
    const show = (row: RowProgress) =>
      this.store.setState(({ progress }) => ({ progress: { ...progress, [path]: row } }));
    show({ phase: 'creating' });
    try {
      this.created.push(await createProject(path, false));
      show({ phase: 'ready' });
    } catch (error) {
      show({ phase: 'error', error: creationFailureText(error) });
    }
  }
}
