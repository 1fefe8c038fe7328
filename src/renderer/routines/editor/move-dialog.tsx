/** Lets a routine's runs post into a chat. It lives for one opening. */

import { CalendarClock, CircleHelp, MessageSquare } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { MoveToChatTarget, Routine } from '../../../shared/routines.ts';
import type { Project } from '../../../shared/workspace.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { RadioCards } from '../../foundation/kit/radio-card.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import { countOf, formatAge } from '../../rules/format.ts';
import { findRoutine, routinesToast, runAction } from '../actions.ts';
import { useBoxZone } from '../box-zone.ts';
import { Notice } from '../pieces.tsx';
import { dotted } from '../runs.ts';
import { cadenceText, cadenceTime } from '../schedule-words.ts';
import { isInChat, memoryLineCount } from '../wording.ts';
import { ChoiceMenu } from './choice-menu.tsx';
import styles from './dialog.module.css';
import { CheckLine, LabelledBlock, MoveStrip, RoutineModal } from './dialog.tsx';

/**
 * The run count and the memory serve only the wording of the dialog; the move itself sends just
 * the routine's id and the target.
 */
export interface MoveRequest {
  routine: Routine;
  runCount: number;
  memory: string;
}

/**
 * Flattens projects into chats. A window without an opencode session is dropped, since chats are
 * found and picked by session id. Project and window index stay with each chat because the status
 * in the store is looked up by both.
 */
const chatsOf = (projects: Project[]) =>
  projects.flatMap(({ tmuxSession: project, windows }) =>
    windows.flatMap(({ opencodeSessionId: sessionID, name, index }) =>
      sessionID ? [{ sessionID, project, name, index }] : [],
    ),
  );

/**
 * Null when no message time is known, 0 included. An age of "now" has its own wording, since it
 * can't be followed by "ago".
 */
function activeText(lastMessageAt: number | null | undefined): string | null {
  if (!lastMessageAt) return null;
  const age = formatAge(nowMs() - lastMessageAt);
  return age === 'now' ? 'active just now' : `active ${age} ago`;
}

interface MoveToChatModalProps extends MoveRequest {
  open: boolean;
  onClose: () => void;
  onMoved: () => void;
}

export function MoveToChatModal({ open, routine, runCount, memory, onClose, onMoved }: MoveToChatModalProps) {
  const projects = useStore(state => state.projects);
  const zone = useBoxZone();
  const chats = useMemo(() => chatsOf(projects), [projects]);
  // Null until a card is chosen, so that the preselected card can still follow whether the origin
  // chat is there.
  const [chosen, choose] = useState<MoveToChatTarget['type'] | null>(null);
  // Holds the id and not the chat, so each render looks it up among the current chats. If the
  // picked chat goes away, there is no target and the confirm button is disabled.
  const [pickedId, pick] = useState<string | null>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const lastCard = useRef<HTMLButtonElement>(null);

  // Undefined when the routine wasn't created from a chat or that chat is no longer listed. Its
  // card is then left out and "new" is preselected.
  const origin = chats.find(({ sessionID }) => sessionID === routine.createdFrom?.sessionID);
  const picked = chats.find(({ sessionID }) => sessionID === pickedId);
  const lastMessageAt = useStore(
    ({ status }) => origin && status[origin.project]?.[origin.index]?.lastMessageAt,
  );
  const type = chosen ?? (origin ? 'origin' : 'new');
  // The name used in the texts and the toast. A new chat goes by the routine's own name, which is
  // why the routine itself stands under "new"; "the chat" fills in while no other chat is picked.
  const chatName = { origin, session: picked, new: routine }[type]?.name ?? 'the chat';
  // Undefined only while "Another chat" is chosen without a chat picked. The other two types need
  // no session id.
  const target = type === 'session' ? picked && { type, sessionID: picked.sessionID } : { type };

  const isShown = useIsShown(open);
  // A ref, since the next press must read it and nothing on screen depends on it.
  const hasFailed = useRef(false);
  // The look-up findMoved serves twice: runAction gets it along with the action, and after a
  // failure the next press asks it first. If it finds the routine in a chat already, that result
  // stands and routinesMoveToChat isn't called again.
  const move = useBusy(async (to: MoveToChatTarget) => {
    const findMoved = findRoutine(routine.id, isInChat);
    const moved = await runAction<object>(
      'move the routine into a chat',
      // The last press may have moved it without an answer. Another one would make another chat.
      async () => (hasFailed.current && (await findMoved())) || boxApi().routinesMoveToChat(routine.id, to),
      findMoved,
    );
    // Set after each attempt, before the early return, so a failed move makes the next press look
    // first.
    hasFailed.current = !moved;
    if (!moved) return;
    routinesToast('info', `${routine.name} now runs inside ${chatName}`);
    // The toast comes even if the dialog was closed while the move ran, but onMoved is called only
    // if it still shows.
    if (isShown()) onMoved();
  });

  return (
    <RoutineModal
      open={open}
      title="Run it inside a chat"
      icon={MessageSquare}
      onClose={onClose}
      confirm={{
        label: 'Move into chat',
        busy: move.busy,
        disabled: !target,
        // The target is there whenever this can be pressed, because the button is disabled without
        // one.
        onClick: () => void move.run(target!),
      }}
    >
      <MoveStrip
        icon={CalendarClock}
        name={routine.name}
        from={dotted(cadenceText(routine.cron, zone), 'new session each run', countOf(runCount, 'run'))}
        to="Inside a chat"
      />
      <LabelledBlock label="Which chat?">
        <RadioCards
          label="Which chat"
          className={styles.stack}
          value={type}
          onChange={choose}
          options={[
            ...(origin
              ? [
                  {
                    value: 'origin' as const,
                    title: origin.name,
                    sub: dotted(
                      origin.project,
                      'the chat this routine was created from',
                      activeText(lastMessageAt),
                    ),
                  },
                ]
              : []),
            {
              value: 'new',
              title: 'A new chat just for this',
              sub: `Shows up in the sidebar as “${routine.name}”. Every run adds to it.`,
            },
            {
              value: 'session',
              title: picked ? `Another chat: ${picked.name}` : 'Another chat…',
              sub: picked
                ? `${picked.project} · click to pick a different one`
                : 'Pick any session in the sidebar.',
              buttonRef: lastCard,
              // Toggles the menu that hangs on this card. Choosing the card alone gives no target
              // yet; a chat must be picked from the menu.
              onPress: () => setMenuOpen(!isMenuOpen),
            },
          ]}
        />
        {isMenuOpen && (
          <ChoiceMenu
            label="Chats"
            anchorRef={lastCard}
            options={chats.map(chat => ({
              label: chat.name,
              sub: chat.project,
              selected: chat === picked,
              onSelect: () => pick(chat.sessionID),
            }))}
            empty="No chats in the sidebar yet."
            onClose={() => setMenuOpen(false)}
          />
        )}
      </LabelledBlock>
      <LabelledBlock label="What changes">
        <div className={styles.stack}>
          <CheckLine>
            Each run posts into <b>{chatName}</b> and can see everything said there, so you can reply to a
            report directly.
          </CheckLine>
          <CheckLine>
            Its memory ({countOf(memoryLineCount(memory), 'line')}) is posted into the chat once. From then on
            the chat itself is the memory. The note is kept as it was, in case you move it back.
          </CheckLine>
          <CheckLine>
            If you're in the middle of something at {cadenceTime(routine.cron, zone)}, the run waits until the
            chat is idle. It never interrupts you.
          </CheckLine>
          <CheckLine>
            The {countOf(runCount, 'past run stays', 'past runs stay')} in this routine's history.
          </CheckLine>
        </div>
      </LabelledBlock>
      <Notice icon={CircleHelp}>
        Good for check-ins you want to discuss. For independent daily reports, a new session each run keeps
        the chat from growing every day.
      </Notice>
    </RoutineModal>
  );
}
