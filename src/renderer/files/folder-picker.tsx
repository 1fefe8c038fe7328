/** "Select folder": a path that is typed with completions, or walked to through the box's folders. */
import { ChevronRight, Eye, EyeOff, Folder, House, X } from 'lucide-react';
import {
  Fragment,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { boxApi, installedApi } from '../foundation/api.ts';
import { Button, IconButton } from '../foundation/kit/buttons.tsx';
import { Modal } from '../foundation/kit/dialogs.tsx';
import { ListRow } from '../foundation/kit/layout.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import { onLineBack } from '../foundation/subscriptions.ts';
import { useRead } from '../foundation/use-read.ts';
import { failureText } from '../rules/failures.ts';
import {
  breadcrumbs,
  chosenFolder,
  completePath,
  crumbLabel,
  type FolderRow,
  gitStateLabel,
  hasWorktreeFanOut,
  listedFolder,
  openedFolder,
  parentPath,
  visibleFolders,
  type Worktree,
  worktreeName,
} from './folder-paths.ts';
import styles from './folder-picker.module.css';

/**
 * Counted from the last change of the listed folder, so a path typed quickly doesn't ask the box
 * about each folder on the way.
 */
const LIST_DEBOUNCE_MS = 120;

interface FolderPickerModalProps {
  /** Owners keep the picker mounted and switch this. */
  open: boolean;
  /** Where it begins at each opening. */
  initialPath: string;
  onSelect: (folder: string) => void;
  /** The user wants a session for each of the folder's worktrees. Without it that isn't offered. */
  onFanOut?: (folder: string, worktrees: Worktree[]) => void;
  /**
   * While it is set, the modal isn't given its dismiss handler and the answers to the worktree
   * question are disabled.
   */
  fanOutBusy?: boolean;
  onCancel: () => void;
}

/**
 * The folder is kept beside its worktrees, so the answer goes to the folder that was asked about.
 */
interface WorktreeChoice {
  folder: string;
  worktrees: Worktree[];
}

export function FolderPickerModal({
  open,
  initialPath,
  onSelect,
  onFanOut,
  fanOutBusy = false,
  onCancel,
}: FolderPickerModalProps) {
  // While this is set, the question takes the place of the folder list.
  const [question, setQuestion] = useState<WorktreeChoice | null>(null);
  const [isChoosing, setChoosing] = useState(false);
  const picker = useFolders(open, initialPath);
  /** Goes up when the dialog opens or closes: a choice that was still being looked into is off then. */
  const opening = useRef(0);

  useLayoutEffect(() => {
    // Runs on closing as well, which is what makes a lookup begun before it count as stale. The
    // question is cleared only on opening, so it doesn't turn back into the folder list as the
    // dialog closes.
    opening.current += 1;
    setChoosing(false);
    if (open) setQuestion(null);
  }, [open]);

  const choose = async () => {
    if (isChoosing) return;
    // An empty field names no folder, so the button leads home instead of choosing.
    if (!picker.path.trim()) return picker.go();
    const chosenIn = opening.current;
    const folder = chosenFolder(picker.path);
    setChoosing(true);
    // A failed lookup counts as no worktrees, so the folder can still be chosen.
    const worktrees = await boxApi()
      .gitListWorktrees(folder)
      .catch(() => []);
    // The dialog has closed or opened again since. The effect above has already reset the button,
    // so there is nothing to undo.
    if (chosenIn !== opening.current) return;
    setChoosing(false);
    // One worktree is just the folder itself, so the user is asked only from two on.
    if (hasWorktreeFanOut(worktrees)) setQuestion({ folder, worktrees });
    else onSelect(folder);
  };

  return (
    <Modal
      size="lg"
      padded={false}
      tall
      label="Select folder"
      open={open}
      onDismiss={fanOutBusy ? undefined : onCancel}
    >
      <header className={styles.header}>
        <h2>Select folder</h2>
        <IconButton label="Close" icon={<X />} onClick={onCancel} />
      </header>
      {question ? (
        <WorktreeQuestion
          {...question}
          busy={fanOutBusy}
          onJustThis={() => onSelect(question.folder)}
          onFanOut={onFanOut && (() => onFanOut(question.folder, question.worktrees))}
          onBack={() => setQuestion(null)}
        />
      ) : (
        <Folders picker={picker} isChoosing={isChoosing} onChoose={() => void choose()} onCancel={onCancel} />
      )}
    </Modal>
  );
}

/**
 * `rows` may still be those of the previous folder while `loading` is set.
 */
interface Listing {
  rows: readonly FolderRow[];
  loading: boolean;
  error: string | null;
}

type FolderWalk = ReturnType<typeof useFolders>;

/** The path, and what the box has in the folder that it leads into. */
function useFolders(open: boolean, initialPath: string) {
  const [path, setPath] = useState(initialPath);
  const [showHidden, setShowHidden] = useState(false);
  /** Only what the user types is completed. */
  const [completes, setCompletes] = useState(false);
  const [listing, setListing] = useState<Listing>({ rows: [], loading: true, error: null });
  /** Goes up when the folder may hold others than when it was listed. */
  const [outdated, setOutdated] = useState(0);
  // Merges into the held listing: starting to load leaves the old rows in place, so the list
  // doesn't go blank between two folders.
  const change = (patch: Partial<Listing>) => setListing(held => ({ ...held, ...patch }));

  // For steps by click or button. Completions stay off until the user types again.
  const goTo = (next: string) => {
    setPath(next);
    setCompletes(false);
  };
  useLayoutEffect(() => {
    if (!open) return;
    setPath(initialPath);
    setCompletes(false);
    setShowHidden(false);
    // The path may be the same as at the last opening, and then only this count makes the effect
    // below list it again.
    setOutdated(count => count + 1);
  }, [open, initialPath]);
  // What `onLineBack` returns ends the subscription when the picker goes.
  useEffect(() => onLineBack(installedApi(), () => setOutdated(count => count + 1)), []);

  // For `/home/dev/pro` this is `/home/dev`, so the letters of a name change nothing here and
  // don't ask the box again.
  const folder = listedFolder(path);
  // `path` and `completes` are those of the moment the question was sent. Being an effect event,
  // it reads them without making every typed letter start a new listing.
  const list = useEffectEvent(async (isCurrent: () => boolean) => {
    change({ loading: true, error: null });
    try {
      const { dir, entries } = await boxApi().fsListDirs(folder);
      // The user has moved on to another folder, or a newer listing of this one has been asked
      // for.
      if (!isCurrent()) return;
      change({ rows: entries, loading: false });
      // What is being typed may go on: a name, and in an emptied field any path.
      const goesOn = completes && !path.endsWith('/');
      // "~" and an untouched empty path are replaced by the folder that the box resolved. A typed
      // "~" becomes `/home/dev`, ready for "/projects"; one the picker began with becomes
      // `/home/dev/`, which shows its subfolders.
      if (folder.startsWith('~') || (!folder && !goesOn)) {
        // A slash may have been typed behind the "~" that was asked about.
        setPath(held => (goesOn && held === path ? dir : openedFolder(dir)));
        setCompletes(false);
      }
    } catch (error) {
      // The old rows go too, since they belong to another folder or may no longer be there.
      if (isCurrent()) change({ rows: [], loading: false, error: failureText(error) });
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each folder is listed anew.
  useEffect(() => {
    // The timer stops a question that hasn't been sent; the flag discards the answer to one that
    // has.
    let current = true;
    const timer = setTimeout(() => void list(() => current), LIST_DEBOUNCE_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [folder, outdated]);

  // A whole name needs no slash behind it to be chosen.
  const meant = listing.rows.some(row => row.path === path) ? path : folder;
  // Nothing is read while the dialog is closed or the rows are still loading, because `meant` is
  // judged by those rows. A failed read gives an empty label.
  const { data: worktrees } = useRead(open && !listing.loading ? meant : null, () =>
    boxApi()
      .gitListWorktrees(meant)
      .catch(() => null),
  );

  // An empty path makes the box answer with its home folder. If that fails, the path stays as it
  // is.
  const goHome = async () => {
    setCompletes(false);
    const home = await boxApi()
      .fsListDirs('')
      .catch(() => null);
    // What the user has typed meanwhile stays.
    if (home) setPath(held => (held === path ? openedFolder(home.dir) : held));
  };

  // Completions are taken from these rows as well, so a hidden folder is never suggested while it
  // isn't shown.
  const visible = visibleFolders(listing.rows, showHidden);
  return {
    path,
    ...listing,
    gitLabel: gitStateLabel(worktrees),
    visible,
    completion: completes ? completePath(path, visible) : null,
    showHidden,
    toggleHidden: () => setShowHidden(shown => !shown),
    type(text: string) {
      setPath(text);
      setCompletes(true);
    },
    hideCompletion: () => setCompletes(false),
    goTo,
    goHome,
    // The slash is what opens a folder: `/home/dev/projects` still lists `/home/dev`, and
    // `/home/dev/projects/` lists what is inside.
    go: () => (path.trim() ? goTo(openedFolder(path.trim())) : void goHome()),
  };
}

interface FoldersProps {
  picker: FolderWalk;
  isChoosing: boolean;
  onChoose: () => void;
  onCancel: () => void;
}

/**
 * Mounted anew when the user comes back from the worktree question, so the path field takes the
 * focus then too.
 */
function Folders({ picker, isChoosing, onChoose, onCancel }: FoldersProps) {
  const { path, rows, visible, showHidden, loading, error, gitLabel } = picker;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => takeFocus(field.current), []);

  /** What was pressed may be gone in the next folder; the path stays, so the keyboard goes on from there. */
  const thenType = (act: () => void) => () => {
    act();
    field.current?.focus();
  };
  // From `/home/dev/projects/` this gives `/home/dev/projects`. Going there only drops the slash,
  // and that lists `/home/dev`, one folder up.
  const parent = parentPath(path);
  const crumbs = breadcrumbs(path);
  // Judged by what is shown; `rows` then tells a folder without subfolders from one that has only
  // hidden ones.
  const isEmpty = visible.length === 0;
  return (
    <>
      <div className={styles.entry}>
        <PathField picker={picker} fieldRef={field} onChoose={onChoose} />
        <Button tone="default" onClick={thenType(picker.go)}>
          Go
        </Button>
      </div>

      <nav className={styles.crumbs}>
        <IconButton label="Home" icon={<House />} onClick={thenType(() => void picker.goHome())} />
        {crumbs.map((crumb, index) => (
          <Fragment key={crumb}>
            <ChevronRight size={12} />
            <button
              type="button"
              title={crumb}
              aria-current={index === crumbs.length - 1 ? 'location' : undefined}
              onClick={thenType(() => picker.goTo(crumb))}
            >
              {crumbLabel(crumb)}
            </button>
          </Fragment>
        ))}
      </nav>

      <div className={styles.list}>
        {loading && rows.length === 0 && !error && <p>Loading…</p>}
        {error && <ErrorLine message={error} />}
        {!loading && !error && isEmpty && (
          <p>{rows.length === 0 ? 'No subfolders' : 'Only hidden folders here — Ctrl+H to show'}</p>
        )}
        {!error && !isEmpty && (
          <>
            <ListRow
              leading={<Folder size={14} />}
              name={<span className={styles.name}>..</span>}
              title={parent}
              onClick={thenType(() => picker.goTo(parent))}
            />
            {visible.map(folder => (
              <ListRow
                key={folder.path}
                leading={<Folder size={14} />}
                name={<span className={styles.name}>{folder.name}</span>}
                title={folder.path}
                onClick={thenType(() => picker.goTo(openedFolder(folder.path)))}
              />
            ))}
          </>
        )}
      </div>

      <footer className={styles.footer}>
        <Button tone="ghost" ariaPressed={showHidden} onClick={picker.toggleHidden}>
          {showHidden ? <EyeOff size={16} /> : <Eye size={16} />}
          {showHidden ? 'Hide hidden' : 'Show hidden'}
        </Button>
        <span className={styles.git}>{gitLabel || 'not a git repo'}</span>
        <Button tone="ghost" onClick={onCancel}>
          Cancel
        </Button>
        <Button tone="primary" loading={isChoosing} onClick={onChoose}>
          Select folder
        </Button>
      </footer>
    </>
  );
}

interface PathFieldProps {
  picker: FolderWalk;
  fieldRef: RefObject<HTMLInputElement | null>;
  onChoose: () => void;
}

/**
 * The completion is drawn by a second text that repeats the path and adds the rest. The field's
 * own value never holds what hasn't been accepted.
 */
function PathField({ picker, fieldRef, onChoose }: PathFieldProps) {
  const { path, completion } = picker;
  const ghost = useRef<HTMLSpanElement>(null);

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { key, ctrlKey, metaKey, shiftKey, currentTarget: field } = event;
    // An input method's keys are its own, and Escape isn't the dialog's then.
    if (event.nativeEvent.isComposing) return event.stopPropagation();
    // Elsewhere in the text the right arrow has to move the caret, so it accepts a completion only
    // at the end.
    const isAtEnd = field.selectionStart === path.length;
    if (key === 'Enter') onChoose();
    else if (completion && ((key === 'Tab' && !shiftKey) || (key === 'ArrowRight' && isAtEnd))) {
      // Accepted as if typed, so the next completion can be offered at once: after `projects/`
      // comes its only subfolder.
      picker.type(completion);
    } else if (completion && key === 'Escape') {
      // Otherwise the same Escape would also close the dialog. With no completion showing, it
      // passes on and does so.
      event.stopPropagation();
      picker.hideCompletion();
    } else if (
      (ctrlKey && key.toLowerCase() === 'h') ||
      (metaKey && shiftKey && event.nativeEvent.code === 'Period')
    ) {
      // The shortcut with Shift is matched by the physical key, since Shift changes the character
      // that `key` reports.
      picker.toggleHidden();
    } else return;
    // Reached only by keys that were used here. Tab without a completion has returned before and
    // moves the focus as usual.
    event.preventDefault();
  };

  return (
    <div className={styles.path}>
      <span ref={ghost} className={styles.ghost} aria-hidden="true">
        <i>{path}</i>
        {completion?.slice(path.length)}
      </span>
      <input
        ref={fieldRef}
        aria-label="Folder"
        value={path}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => picker.type(target.value)}
        onKeyDown={onKeyDown}
        onScroll={({ currentTarget }) => {
          // A path longer than the field scrolls, and the ghost text has to follow or the
          // completion would no longer sit behind the typed part.
          if (ghost.current) ghost.current.scrollLeft = currentTarget.scrollLeft;
        }}
      />
    </div>
  );
}

interface WorktreeQuestionProps extends WorktreeChoice {
  busy: boolean;
  onJustThis: () => void;
  onFanOut?: () => void;
  onBack: () => void;
}

function WorktreeQuestion({ folder, worktrees, busy, onJustThis, onFanOut, onBack }: WorktreeQuestionProps) {
  const first = useRef<HTMLButtonElement>(null);
  // Puts the keyboard on the answer that creates nothing extra, so a second Enter simply takes the
  // folder.
  useEffect(() => takeFocus(first.current), []);
  return (
    <div className={styles.question}>
      <p>
        Detected {worktrees.length} git worktrees in <code>{folder}</code>. Open a session for each?
      </p>
      <ul>
        {worktrees.map(worktree => (
          <li key={worktree.path} title={worktree.path}>
            <b>{worktreeName(worktree)}</b> — {worktree.path}
          </li>
        ))}
      </ul>
      <div className={styles.answers}>
        <Button tone="default" buttonRef={first} disabled={busy} onClick={onJustThis}>
          Just this folder
        </Button>
        {onFanOut && (
          <Button tone="primary" disabled={busy} onClick={onFanOut}>
            {busy ? 'Creating…' : 'One per worktree'}
          </Button>
        )}
        <Button tone="ghost" disabled={busy} onClick={onBack}>
          Back
        </Button>
      </div>
    </div>
  );
}
