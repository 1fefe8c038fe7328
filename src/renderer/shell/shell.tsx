/*
 * Puts the paired window together and holds the state that its parts share. The store's projects
 * and selection give the active window; from that follow its session id, mode and right panel,
 * which go to the panels, the title row, the feeds and the shortcuts. Local state says which
 * dialogs are open, while the CTO and routines views come from useOverlays. What lies over the
 * sessions makes them inactive but leaves them mounted. Error boundaries around the separate
 * regions keep a failure in one of them from taking down the rest.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { closeModals } from '../foundation/kit/focus-trap.ts';
import { PANE } from '../foundation/kit/panes.ts';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import { useEverOpened } from '../foundation/late.tsx';
import type { PreviewRequest, SettingsSection } from '../foundation/page-events.ts';
import { IS_MAC } from '../foundation/platform.ts';
import { useShownRightPanel } from '../foundation/right-panel.ts';
import { useSidebarHidden } from '../foundation/sidebar-hidden.ts';
import { useStore } from '../foundation/store/store.ts';
import { useTitleBarOverlaySync } from '../foundation/theme/title-bar.ts';
import { useRoutinesSummary } from '../routines/use-routines-summary.ts';
import { type Place, resolveSessionOwner } from '../rules/place.ts';
import { UpkeepDialogs, useUpkeep } from '../updates/upkeep.tsx';
import { ArtifactsSlot } from './artifacts-slot.tsx';
import { Banners, useBanner } from './banners.tsx';
import { cornerInsetVars } from './corner-insets.ts';
import { CtoSlot } from './cto-slot.tsx';
import { useFeeds } from './feeds/feeds.ts';
import { useNotifications } from './feeds/notifications.ts';
import { LostDialog } from './lost-dialog.tsx';
import { findActiveWindow } from './modes.ts';
import { PanelShell } from './panel-shell.tsx';
import {
  ArtifactPreview,
  GlobalToasts,
  NewSessionScreen,
  RoutinesRoot,
  RunChatScreen,
  SearchPalette,
  Settings,
  UsageResumeModal,
  useStartIsOver,
  WhatsNewModal,
} from './screens.tsx';
import { SessionPanels } from './session-panels.tsx';
import styles from './shell.module.css';
import { useShortcuts } from './shortcuts.ts';
import { Sidebar, type SidebarHandle } from './sidebar/sidebar.tsx';
import { TitleRow } from './title-row.tsx';
import { useOverlays } from './use-overlays.ts';
import { useSessionMode } from './use-session-mode.ts';
import { useDropGuard, useShellEvents } from './use-shell-events.ts';
import { useModelControls } from './visited-chats.tsx';
import { useWhatsNew } from './whats-new/use-whats-new.ts';

/** Selects the window here at once and tells the box; a box that misses it loses nothing. */
const jumpToWindow = (place: Place) =>
  void useStore
    .getState()
    .activateWindow(place)
    .catch(() => {});

/** A paired box without projects starts with the screen that makes the first one, as it was left. */
function useZeroStateDraft(empty: boolean): void {
  const activeDraftId = useStore(state => state.activeDraftId);
  useEffect(() => {
    // Read from the store when the effect runs, since another effect may have made a draft after
    // this drawing. An existing new-project draft is taken up again, with what was typed in it,
    // before a new one is created. As activeDraftId is a dependency, closing the draft on an empty
    // box runs this again and brings one back.
    const { activeDraftId: latest, drafts, setActiveDraft, createDraft } = useStore.getState();
    // The store may hold a draft that this drawing has not seen yet.
    if (empty && !activeDraftId && !latest)
      setActiveDraft(drafts.find(({ mode }) => mode === 'new-project')?.id ?? createDraft('new-project'));
  }, [empty, activeDraftId]);
}

/** The window once a box is paired: sidebar, bars, and every panel that the user has opened. */
export function Shell() {
  const projects = useStore(state => state.projects);
  const loaded = useStore(state => state.loaded);
  const activeProjectName = useStore(state => state.activeProjectName);
  const activeWindowByProject = useStore(state => state.activeWindowByProject);
  const activeDraftId = useStore(state => state.activeDraftId);
  const missingFront = useStore(state => state.missingFront);
  const sidebarHidden = useSidebarHidden();

  // A missing front window wins over the stored selection, so the user stays on it while the
  // project list lacks it. Everything below that depends on the active window follows this choice.
  const active = useMemo(
    () => missingFront ?? findActiveWindow(projects, activeProjectName, activeWindowByProject),
    [missingFront, projects, activeProjectName, activeWindowByProject],
  );
  const activeSessionId = active?.window.opencodeSessionId ?? null;
  const rightPanel = useShownRightPanel(activeSessionId);
  // Handed whole to SessionPanels, which needs the mounts and launchers; mode and setMode are also
  // used here, so that the title row and the panels cannot disagree.
  const session = useSessionMode(active);
  const { mode, setMode } = session;
  // Joins the chats to the feeds: visited chats register their model control through
  // SessionPanels, and useFeeds applies a model through the same object.
  const modelControls = useModelControls();

  const sidebar = useRef<SidebarHandle>(null);
  const [settingsSection, setSettingsSection] = useState<SettingsSection>('general');
  const [settingsOpen, setSettingsOpen] = useState(false);
  const [searchOpen, setSearchOpen] = useState(false);
  const [preview, setPreview] = useState<PreviewRequest | null>(null);
  const [resumeOpen, setResumeOpen] = useState(false);
  // Being mounted and being open are separate for the resume dialog: this decides whether it is
  // drawn at all, while its open prop follows resumeOpen and the gate.
  const resumeUsed = useEverOpened(resumeOpen);
  const overlays = useOverlays();
  const { ctoOpen, routinesView, setRoutinesView } = overlays;
  const startIsOver = useStartIsOver();
  // Two degrees of being covered. The CTO and routines views overlay everything, so the title row
  // and the draft go too. A draft alone covers the sessions but keeps the title row: with only a
  // draft open, overlaid is false and covered is true.
  const overlaid = ctoOpen || routinesView !== null;
  const covered = overlaid || activeDraftId !== null;
  // A chat comes without the title row and may have the artifacts panel beside it; a terminal is
  // the other way round.
  const chatActive = activeSessionId !== null && mode === 'chat';

  // Without a section the last one stays, so the settings reopen where they were; the first time
  // that is 'general'. Callers that hand over an event have to wrap this, as the sidebar's handler
  // does, or the event would be taken for a section.
  const openSettings = useCallback((section?: SettingsSection) => {
    if (section) setSettingsSection(section);
    setSettingsOpen(true);
  }, []);
  const closeSettings = useCallback(() => setSettingsOpen(false), []);
  const openResumeModal = useCallback(() => setResumeOpen(true), []);

  const upkeep = useUpkeep();
  const { card, flows, gate } = upkeep;
  // The banner also tells the title row that the line is down, and anyBarShown goes into the
  // corner insets, which depend on whether a bar is at the top.
  const { banner, anyBarShown } = useBanner(upkeep);
  const routines = useRoutinesSummary(routinesView !== null);
  // Has to come after useSessionMode and useModelControls, whose results it uses. The ctoState it
  // returns feeds both the sidebar and the CTO view.
  const { ctoState } = useFeeds({
    activeSessionId,
    card,
    openResumeModal,
    startIsOver,
    applyModel: modelControls.apply,
  });
  useNotifications({ activeSessionId, setRoutinesView });
  useShellEvents({ activeSessionId, openSettings, openCto: overlays.openCto, setRoutinesView, setPreview });
  useDropGuard();
  useTitleBarOverlaySync(rightPanel);
  // The search toggle works from the previous value, so its callback needs no dependencies and
  // never acts on an old searchOpen. It is a hook call inside the argument, so this call must not
  // become conditional.
  useShortcuts({
    sidebar,
    activeSessionId,
    mode,
    openSettings,
    gated: gate.visible,
    explorerKeysLive: chatActive && !overlaid,
    searchOpen,
    toggleSearch: useCallback(() => setSearchOpen(open => !open), []),
    jumpToWindow,
  });
  // Any of the dialogs kept in state here, or a question from the upkeep flows, counts as
  // blocking. A new dialog belongs in this list as well, or the news could come up together with
  // it.
  const news = useWhatsNew({
    connected: gate.connected,
    gateVisible: gate.visible,
    blocked: settingsOpen || searchOpen || preview !== null || flows.question !== null || resumeOpen,
  });

  // Before loading ends the project list is empty as well, so loaded has to be checked, or a draft
  // would be made on a box that has projects. A missing front window also counts as something to
  // show.
  const empty = loaded && projects.length === 0 && !missingFront;
  useZeroStateDraft(empty);

  // The boundary's fallback doesn't know which dialog has thrown, so all four are closed. One that
  // is left out here would still be open after the fallback closes and would throw again.
  const closeDialogs = () => {
    setSettingsOpen(false);
    setPreview(null);
    setSearchOpen(false);
    setResumeOpen(false);
  };

  // While the upgrade gate is visible, settings, preview and search are not drawn, but their state
  // stays, so they return once it is gone. The content area has two branches: without projects, a
  // missing window or an open CTO view, NoProjects takes the place of the session panels; opening
  // the CTO view switches to the other branch even on an empty box. The routines panel stands
  // outside both, so it works in either.
  return (
    <div className={styles.window} style={cornerInsetVars(IS_MAC, sidebarHidden, anyBarShown)}>
      <ErrorBoundary store={useStore} data={[ctoState, routines.data]} className={styles.lostSidebar}>
        <Sidebar
          ref={sidebar}
          hidden={sidebarHidden}
          onOpenSettings={() => openSettings()}
          onNewProject={() => useStore.getState().createDraft('new-project')}
          onNewSessionInProject={project => useStore.getState().createDraft({ project })}
          onOpenResumeModal={openResumeModal}
          onOpenCto={overlays.openCto}
          onLeave={() => closeModals()}
          gated={gate.visible}
          ctoState={ctoState}
          ctoOpen={ctoOpen}
          onOpenRoutines={() => setRoutinesView({ page: 'list' })}
          routinesBadge={{
            needsYou: routines.data?.needsYou ?? 0,
            unread: routines.data?.unread ?? 0,
          }}
          routinesOpen={routinesView !== null}
        />
      </ErrorBoundary>

      <main className={styles.main} {...PANE}>
        <ErrorBoundary data={[banner]}>
          <Banners banner={banner} upkeep={upkeep} />
        </ErrorBoundary>
        {(!chatActive || activeDraftId) && !overlaid && (
          <TitleRow
            active={active}
            isDraft={activeDraftId !== null}
            lineIsDown={banner === 'reconnecting'}
            mode={mode}
            setMode={setMode}
          />
        )}

        <div className={styles.content}>
          {projects.length === 0 && !missingFront && !ctoOpen ? (
            !routinesView && <NoProjects loaded={loaded} draftId={activeDraftId} />
          ) : (
            <>
              <SessionPanels
                active={active}
                covered={covered}
                session={session}
                modelControls={modelControls}
              />
              <CtoSlot
                state={ctoState}
                open={ctoOpen}
                isDue={startIsOver}
                activeSessionId={activeSessionId}
                setMode={setMode}
                jumpToWindow={jumpToWindow}
                onClose={overlays.close}
              />

              {activeDraftId && !overlaid && (
                <div className={styles.draft}>
                  <Draft key={activeDraftId} draftId={activeDraftId} />
                </div>
              )}
            </>
          )}
          <PanelShell active={routinesView !== null}>
            {routinesView && (
              <RoutinesRoot
                view={routinesView}
                setView={setRoutinesView}
                summary={routines}
                renderChat={chat => <RunChatScreen {...chat} />}
              />
            )}
          </PanelShell>
        </div>
      </main>

      <ErrorBoundary store={useStore} fallback={() => null}>
        <GlobalToasts />
      </ErrorBoundary>
      {chatActive && !routinesView && (
        <ErrorBoundary data={[activeSessionId, rightPanel]}>
          <ArtifactsSlot
            sessionId={activeSessionId}
            cwd={resolveSessionOwner(projects, activeSessionId)?.cwd ?? ''}
            open={rightPanel === 'artifacts'}
          />
        </ErrorBoundary>
      )}

      <ErrorBoundary
        data={[settingsOpen, preview, searchOpen, resumeOpen]}
        fallback={error => <LostDialog error={error} onClose={closeDialogs} />}
      >
        {settingsOpen && !gate.visible && (
          <Settings
            onClose={closeSettings}
            initialSection={settingsSection}
            busy={flows.boxUpgrading || flows.inFlight}
            desktopRestarting={flows.desktopRestarting}
            onUpdateServer={flows.askServerUpdate}
            onUpdateDesktop={flows.runDesktopDownload}
            onUpdateTool={flows.updateTool}
            onShowWhatsNew={entry => {
              // Open settings count as blocking for useWhatsNew, so they close in the same step
              // that shows the entry.
              setSettingsOpen(false);
              news.showEntry(entry);
            }}
          />
        )}
        {preview && !gate.visible && <ArtifactPreview file={preview} onClose={() => setPreview(null)} />}
        {searchOpen && !gate.visible && activeSessionId && (
          <SearchPalette
            sessionId={activeSessionId}
            isCovered={covered}
            projects={projects}
            onJumpToWindow={jumpToWindow}
            onClose={() => setSearchOpen(false)}
          />
        )}
        {resumeUsed && (
          <UsageResumeModal open={resumeOpen && !gate.visible} onClose={() => setResumeOpen(false)} />
        )}
      </ErrorBoundary>
      <UpkeepDialogs upkeep={upkeep} />
      {news.view && (
        <WhatsNewModal
          key={news.view.entries[0]?.version}
          {...news.view}
          onClose={news.close}
          onOpenRoutines={() => setRoutinesView({ page: 'list' })}
          onOpenSettings={openSettings}
        />
      )}
    </div>
  );
}

/**
 * Both places that draw this key it by the draft's id, so another draft starts with a fresh screen
 * and a fresh boundary, not with the former one's state or error.
 */
const Draft = ({ draftId }: { draftId: string }) => (
  <ErrorBoundary className={styles.lostPanel}>
    <NewSessionScreen draftId={draftId} />
  </ErrorBoundary>
);

/**
 * Before loading ends it shows the full-screen loader, even if a draft is already active. Once
 * loaded without a draft, the inline loader fills the moment until the effect of useZeroStateDraft
 * has set one.
 */
function NoProjects({ loaded, draftId }: { loaded: boolean; draftId: string | null }) {
  if (loaded && draftId) return <Draft key={draftId} draftId={draftId} />;
  return (
    <div className={styles.waiting}>
      <BreloLoader size={loaded ? 'inline' : 'screen'} label="Loading" />
    </div>
  );
}
