import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { reopenEvents } from '../box/events.ts';
import { CtoPanel } from '../cto/cto-panel.tsx';
import { ExplorerSplit } from '../files/explorer-split.tsx';
import { Terminal } from '../files/terminal.tsx';
import { installedApi } from '../foundation/api.ts';
import { BUILT } from '../foundation/built.ts';
import { useShownRightPanel, useSidebarHidden } from '../foundation/explorer-layout.ts';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import { GlobalToasts } from '../foundation/kit/toasts.tsx';
import { raisePageEvent, type SettingsSection } from '../foundation/page-events.ts';
import { IS_MAC } from '../foundation/platform.ts';
import { canReachBox } from '../foundation/store/selectors.ts';
import { useStore } from '../foundation/store/store.ts';
import { useTitleBarOverlaySync } from '../foundation/theme/title-bar.ts';
import { useLasting } from '../foundation/use-lasting.ts';
import { ArtifactsPanel } from '../header/artifacts-panel.tsx';
import { RoutinesRoot } from '../routines/routines-root.tsx';
import { useRoutinesSummary } from '../routines/use-routines-summary.ts';
import { resolveSessionOwner } from '../rules/session-owner.ts';
import { boxNeedsMajorUpgrade } from '../rules/version.ts';
import { UsageResumeModal } from '../seats/usage-resume-modal.tsx';
import { Settings } from '../settings/settings.tsx';
import { ArtifactPreview } from '../transcript/artifact-preview.tsx';
import { useApiGeneration } from './api-generation.ts';
import { ReconnectingBanner, RefusedBanner } from './connection.tsx';
import { cornerInsetVars } from './corner-insets.ts';
import { useFeeds } from './feeds/feeds.ts';
import { useHostNotices } from './feeds/host-notices.ts';
import { findActiveWindow, modeIdOf, pickBanner } from './modes.ts';
import { SearchPalette } from './palettes/search-palette.tsx';
import { PanelShell } from './panel-shell.tsx';
import { NewSessionScreen, WhatsNewModal } from './screens.tsx';
import styles from './shell.module.css';
import { useShortcuts } from './shortcuts.ts';
import { Sidebar, type SidebarHandle } from './sidebar/sidebar.tsx';
import { TitleRow } from './title-row.tsx';
import { InFlightUpdateBar, UpdateQuestions, UpdatesBar } from './update-flows/update-bars.tsx';
import { useUpdateFlows } from './update-flows/use-update-flows.ts';
import { useCompatibilityCard } from './upgrade/compatibility.ts';
import { IncompatibleBanner } from './upgrade/incompatible-banner.tsx';
import { UpgradeGate } from './upgrade/upgrade-gate.tsx';
import { useUpgradeGate } from './upgrade/use-upgrade-gate.ts';
import { useOverlays } from './use-overlays.ts';
import { useSessionMode } from './use-session-mode.ts';
import { useDropGuard, useShellEvents } from './use-shell-events.ts';
import { useModelControls, useVisitedChats, VisitedChat } from './visited-chats.tsx';
import { useWhatsNew } from './whats-new/use-whats-new.ts';

const ROUTINES_POLL_MS = 60_000;
/** A line that is back sooner, as at every start, is nobody's business. */
const LINE_PATIENCE_MS = 1000;

/** Selects the window here at once and tells the box; a box that misses it loses nothing. */
const jumpToWindow = (project: string, windowIndex: number) =>
  void useStore
    .getState()
    .activateWindow(project, windowIndex)
    .catch(() => {});

/** A paired box without projects starts with the screen that makes the first one. */
function useZeroStateDraft(empty: boolean): void {
  const activeDraftId = useStore(state => state.activeDraftId);
  useEffect(() => {
    // The store may hold a draft that this drawing has not seen yet.
    if (empty && !activeDraftId && !useStore.getState().activeDraftId) {
      useStore.getState().createDraft('new-project');
    }
  }, [empty, activeDraftId]);
}

/** The window once a box is paired: sidebar, bars, and every panel that the user has opened. */
export function Shell() {
  const projects = useStore(state => state.projects);
  const loaded = useStore(state => state.loaded);
  const activeProjectName = useStore(state => state.activeProjectName);
  const activeWindowByProject = useStore(state => state.activeWindowByProject);
  const activeDraftId = useStore(state => state.activeDraftId);
  const connection = useStore(state => state.connectionState);
  const boxRefuses = useStore(state => state.boxRefuses);
  const boxIncompatible = useStore(state => state.boxIncompatible);
  const updateError = useStore(state => state.updateError);
  const serverUpdateProgress = useStore(state => state.serverUpdateProgress);
  const sidebarHidden = useSidebarHidden();

  const active = useMemo(
    () => findActiveWindow(projects, activeProjectName, activeWindowByProject),
    [projects, activeProjectName, activeWindowByProject],
  );
  const activeSessionId = active?.window.opencodeSessionId ?? null;
  const rightPanel = useShownRightPanel(activeSessionId);
  const { mode, setMode, launchers, mounts } = useSessionMode(active);
  const visited = useVisitedChats(activeSessionId);
  const modelControls = useModelControls();

  const sidebar = useRef<SidebarHandle>(null);
  const [settingsSection, setSettingsSection] = useState<SettingsSection>('general');
  const [settingsOpen, setSettingsOpen] = useState(false);
  const [searchOpen, setSearchOpen] = useState(false);
  const [previewPath, setPreviewPath] = useState<string | null>(null);
  const [resumeOpen, setResumeOpen] = useState(false);
  const overlays = useOverlays();
  const { ctoOpen, routinesView, setRoutinesView } = overlays;
  const overlaid = ctoOpen || routinesView !== null;
  /** Keys and focus must not reach a session that lies under a draft. */
  const covered = overlaid || activeDraftId !== null;
  const chatActive = activeSessionId !== null && mode === 'chat';

  const openSettings = useCallback((section?: SettingsSection) => {
    if (!BUILT.settings) return;
    if (section) setSettingsSection(section);
    setSettingsOpen(true);
  }, []);
  const openResumeModal = useCallback(() => setResumeOpen(true), []);

  const apiGeneration = useApiGeneration();
  const [versionsKey, setVersionsKey] = useState(0);
  const rereadVersions = useCallback(() => setVersionsKey(key => key + 1), []);
  const card = useCompatibilityCard(versionsKey);
  const flows = useUpdateFlows({ card, rereadVersions });
  const gate = useUpgradeGate({
    boxNeedsUpgrade: boxNeedsMajorUpgrade({
      clientVersion: card.clientVersion,
      boxVersion: card.serverVersion,
    }),
    boxUpdating: flows.boxUpgrading,
    boxUpdateError: updateError?.message ?? null,
    boxUpdateProgress: serverUpdateProgress,
    apiGeneration,
    onCleared: useCallback(() => {
      rereadVersions();
      // Whatever was asked meanwhile was refused.
      reopenEvents();
    }, [rereadVersions]),
  });
  useEffect(() => {
    if (gate.visible && gate.connected) rereadVersions();
  }, [gate.visible, gate.connected, rereadVersions]);

  const routines = useRoutinesSummary(ROUTINES_POLL_MS, apiGeneration);
  const { ctoState } = useFeeds({
    apiGeneration,
    activeSessionId,
    card,
    openResumeModal,
    applyModel: modelControls.apply,
  });
  useHostNotices({ activeSessionId, setRoutinesView });
  useShellEvents({ activeSessionId, openSettings, setRoutinesView, setPreviewPath });
  useDropGuard();
  useTitleBarOverlaySync(rightPanel);
  useShortcuts({
    sidebar,
    activeSessionId,
    mode,
    settingsOpen,
    openSettings,
    explorerKeysLive: chatActive && !overlaid && !settingsOpen,
    toggleSearch: useCallback(() => setSearchOpen(open => !open), []),
    jumpToWindow,
  });
  const news = useWhatsNew({
    connected: connection.state === 'connected',
    apiGeneration,
    gateVisible: gate.visible,
    blocked: settingsOpen || searchOpen || previewPath !== null || flows.question !== null || resumeOpen,
  });

  const empty = loaded && projects.length === 0;
  useZeroStateDraft(empty);

  const lineIsDown = useLasting(!useStore(canReachBox), LINE_PATIENCE_MS);
  const banner = pickBanner({
    reconnecting: lineIsDown,
    incompatible: boxIncompatible || (card.showCard && card.variant === 'incompatible'),
    updates: flows.banner !== null,
  });
  const offerShown = banner === 'updates' && !flows.boxUpgrading && !flows.inFlight;
  const barShown =
    banner === 'reconnecting' ||
    banner === 'incompatible' ||
    offerShown ||
    flows.inFlight ||
    flows.boxUpgrading ||
    flows.desktopRestarting;

  const openSessionFromCto = (sessionId: string) => {
    const owner = resolveSessionOwner(projects, sessionId);
    if (!owner) return;
    jumpToWindow(owner.tmuxSession, owner.windowIndex);
    overlays.close();
  };
  const openSecretsFromCto = (key?: string) => {
    if (!activeSessionId) return false;
    raisePageEvent('brelo-open-secrets', { sessionId: activeSessionId, key });
    overlays.close();
    return true;
  };

  return (
    <div className={styles.window} style={cornerInsetVars(IS_MAC, sidebarHidden, barShown)}>
      <Sidebar
        ref={sidebar}
        hidden={sidebarHidden}
        onOpenSettings={() => openSettings()}
        onNewProject={() => useStore.getState().createDraft('new-project')}
        onNewSessionInProject={projectName => useStore.getState().createDraft({ projectName })}
        onOpenResumeModal={openResumeModal}
        onOpenCto={overlays.openCto}
        ctoState={ctoState}
        onOpenRoutines={() => setRoutinesView({ page: 'list' })}
        routinesBadge={{
          needsYou: routines.summary?.needsYou ?? 0,
          unread: routines.summary?.unread ?? 0,
        }}
        routinesOpen={routinesView !== null}
      />

      <main className={styles.main}>
        {banner === 'reconnecting' &&
          (boxRefuses ? (
            <RefusedBanner onPairAgain={() => void useStore.getState().relaunchOnboarding()} />
          ) : (
            <ReconnectingBanner state={connection} onRetryNow={() => installedApi().connectionRetryNow?.()} />
          ))}
        {banner === 'incompatible' && (
          <IncompatibleBanner
            card={card}
            onDismiss={() => {
              useStore.getState().setBoxIncompatible(false);
              card.dismiss();
            }}
          />
        )}
        <InFlightUpdateBar flows={flows} />
        {offerShown && <UpdatesBar flows={flows} />}

        {(!chatActive || activeDraftId) && !overlaid && (
          <TitleRow
            active={active}
            isDraft={activeDraftId !== null}
            lineIsDown={lineIsDown}
            mode={mode}
            setMode={setMode}
          />
        )}

        <div className={styles.content}>
          {projects.length === 0 ? (
            <NoProjects loaded={loaded} draftId={activeDraftId} />
          ) : (
            <>
              {[...mounts].map(([key, mount]) => {
                const shown =
                  !covered &&
                  mount.tmuxSession === activeProjectName &&
                  mount.windowIndex === active?.window.index &&
                  mode !== 'chat' &&
                  modeIdOf(mode) === mount.modeId;
                return (
                  <PanelShell key={key} active={shown}>
                    <Terminal
                      sessionKey={key}
                      cwd={mount.cwd}
                      launcher={launchers.find(launcher => launcher.id === mount.modeId)?.id}
                      tmuxTarget={mount.tmuxTarget}
                      active={shown}
                    />
                  </PanelShell>
                );
              })}

              {visited.map(sessionId => {
                const owner = resolveSessionOwner(projects, sessionId);
                const shown = !covered && sessionId === activeSessionId && mode === 'chat';
                return (
                  <PanelShell key={sessionId} active={shown}>
                    <ExplorerSplit
                      sessionId={sessionId}
                      cwd={owner?.cwd ?? ''}
                      active={shown && owner !== null}
                    >
                      <VisitedChat
                        sessionId={sessionId}
                        isActive={shown}
                        mode={mode}
                        onModeChange={setMode}
                        availableLaunchers={launchers}
                        registerModelControl={modelControls.register}
                        unregisterModelControl={modelControls.unregister}
                      />
                    </ExplorerSplit>
                  </PanelShell>
                );
              })}

              <PanelShell active={ctoOpen}>
                <CtoPanel
                  state={ctoState}
                  onOpenSession={openSessionFromCto}
                  onOpenSecrets={openSecretsFromCto}
                />
              </PanelShell>
              <PanelShell active={routinesView !== null}>
                {routinesView && <RoutinesRoot view={routinesView} setView={setRoutinesView} {...routines} />}
              </PanelShell>

              {activeDraftId && !overlaid && (
                <div className={styles.draft}>
                  <NewSessionScreen key={activeDraftId} draftId={activeDraftId} />
                </div>
              )}
            </>
          )}
        </div>
      </main>

      <GlobalToasts />
      {chatActive && !routinesView && (
        <ArtifactsPanel
          sessionId={activeSessionId}
          cwd={resolveSessionOwner(projects, activeSessionId)?.cwd ?? ''}
          open={rightPanel === 'artifacts'}
        />
      )}

      {settingsOpen && (
        <Settings
          onClose={() => setSettingsOpen(false)}
          initialSection={settingsSection}
          busy={flows.boxUpgrading || flows.inFlight}
          desktopRestarting={flows.desktopRestarting}
          onUpdateServer={flows.askServerUpdate}
          onUpdateDesktop={flows.runDesktopDownload}
          onUpdateTool={flows.runCliUpdate}
          onShowWhatsNew={entry => {
            setSettingsOpen(false);
            news.showEntry(entry);
          }}
        />
      )}
      {previewPath && <ArtifactPreview path={previewPath} onClose={() => setPreviewPath(null)} />}
      {searchOpen && activeSessionId && (
        <SearchPalette
          sessionId={activeSessionId}
          isCovered={covered}
          projects={projects}
          onJumpToWindow={jumpToWindow}
          onClose={() => setSearchOpen(false)}
        />
      )}
      <UpgradeGate
        view={gate.view}
        onUpgradeBox={flows.askServerUpdate}
        onRetry={gate.retry}
        onRollback={gate.rollback}
      />
      <UpdateQuestions flows={flows} />
      <UsageResumeModal open={resumeOpen} onClose={() => setResumeOpen(false)} />
      {news.view && (
        <WhatsNewModal
          key={news.view.entries[0]?.version}
          {...news.view}
          onClose={news.close}
          onOpenRoutines={BUILT.routines ? () => setRoutinesView({ page: 'list' }) : undefined}
          onOpenSettings={BUILT.settings ? openSettings : undefined}
        />
      )}
    </div>
  );
}

function NoProjects({ loaded, draftId }: { loaded: boolean; draftId: string | null }) {
  if (loaded && draftId) return <NewSessionScreen key={draftId} draftId={draftId} />;
  return (
    <div className={styles.waiting}>
      <BreloLoader size={loaded ? 'inline' : 'screen'} label="Loading" />
    </div>
  );
}
