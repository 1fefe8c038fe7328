/** A background job that the agent wants to start, and what it would be allowed to do. */
import { Bot, X } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import type { DelegateApproval, PermissionRule } from '../../../shared/box-services.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { MetaBadge } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { useWriting } from '../../foundation/writing.ts';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { textIn } from '../../rules/values.ts';
import { copyTools } from './approvals.ts';
import { ASKS } from './card-area.tsx';
import { SUBJECT } from './card-stack.tsx';
import { accessPlace } from './job-approvals.ts';
import styles from './job-cards.module.css';

interface DelegateApprovalCardProps {
  approval: DelegateApproval;
  /**
   * Shown just above the buttons, which stay usable, so the user can try again from the same card.
   * Null or an empty text shows nothing.
   */
  error: string | null;
  /**
   * Gets the rules as they stand on the card at the press, which may differ from approval.tools.
   */
  onApprove: (rules: PermissionRule[]) => void;
  onDecline: () => void;
}

/**
 * The two halves are joined before the signs are written out, so a permission of bash with the
 * pattern ls reads "bash: ls". The badge uses the same text as its title.
 */
const ruleText = ({ permission, pattern }: PermissionRule): string =>
  signsWrittenOut(`${permission}: ${pattern}`);

/**
 * The key is the approval's id, so the card of another job mounts afresh and does not open in the
 * edit mode of the one before it.
 */
export const DelegateApprovalCard = memo((props: DelegateApprovalCardProps) => (
  <ApprovalCard key={props.approval.id} {...props} />
));

function ApprovalCard({ approval, error, onApprove, onDecline }: DelegateApprovalCardProps) {
  // Only switches the view. Both views read the same rules, so "Start job" sends the current ones
  // even while the editor is open, and "Done editing" has nothing left to save.
  const [isEditing, setEditing] = useState(false);
  // The rules are held under the approval's id and not in the card's own state, because
  // JobApprovals takes them from that place when the job drops off the list, and forgets them
  // there once the decision is settled. The job's own tools are the starting value, copied again
  // only when the approval object changes.
  const { value: rules, change: setRules } = useWriting(
    accessPlace(approval.id),
    useMemo(() => copyTools(approval.tools), [approval]),
  );
  const name = signsWrittenOut(textIn(approval.name));
  const prompt = signsWrittenOut(textIn(approval.prompt));
  return (
    <article {...ASKS} className={styles.approval} aria-label="Background job approval">
      <header className={styles.header}>
        <Bot size={16} />
        <b>Background job approval</b>
        <span className={styles.name} title={name}>
          · {name}
        </span>
        <IconButton label="Not now" title="Not now (decline)" icon={<X size={14} />} onClick={onDecline} />
      </header>
      <p className={styles.prompt} title={prompt}>
        {prompt}
      </p>
      <p>Will be allowed to:</p>
      {isEditing ? (
        <RuleEditor rules={rules} onChange={setRules} />
      ) : (
        <ul {...SUBJECT} className={styles.rules}>
          {rules.map(ruleText).map((rule, at) => (
            <li key={at}>
              <MetaBadge title={rule}>{rule}</MetaBadge>
            </li>
          ))}
        </ul>
      )}
      {rules.length === 0 && <p className={styles.faint}>No tools declared.</p>}
      <p className={styles.faint}>Anything not listed is denied (the job will not ask again).</p>
      {error && <ErrorLine message={error} />}
      <div className={styles.actions}>
        <Button tone="primary" title="Start the job with this access" onClick={() => onApprove(rules)}>
          Start job
        </Button>
        <Button tone="default" onClick={() => setEditing(!isEditing)}>
          {isEditing ? 'Done editing' : 'Edit access'}
        </Button>
        <Button tone="ghost" onClick={onDecline}>
          Not now
        </Button>
      </div>
    </article>
  );
}

interface RuleEditorProps {
  rules: PermissionRule[];
  onChange: (rules: PermissionRule[]) => void;
}

/**
 * Holds no rules itself: a change, a removal or an addition hands a whole new list to onChange.
 * Rows are keyed by index because a rule has no id, and a key made from its text would remount the
 * field at each keystroke. The data-job-rules attribute must stay on the row: isRuleBeingTyped
 * looks for it around the focused element, to keep a poll from taking the card away in mid-word.
 */
function RuleEditor({ rules, onChange }: RuleEditorProps) {
  const [added, setAdded] = useState<number>();
  // Neither the old list nor the old rule is altered. The part holds just the half that was typed
  // in, so a new pattern for row 1 keeps that row's permission and leaves row 0 as it was.
  const change = (at: number, part: Partial<PermissionRule>) =>
    onChange(rules.with(at, { ...rules[at]!, ...part }));
  return (
    <>
      {rules.map(({ permission, pattern }, at) => (
        <div key={at} className={styles.rule} data-job-rules="">
          <Field
            ariaLabel="Permission"
            placeholder="permission"
            value={permission}
            onChange={event => change(at, { permission: event.target.value })}
          />
          <Field
            ariaLabel="Pattern"
            placeholder="pattern"
            inputRef={at === added ? takeFocus : undefined}
            value={pattern}
            onChange={event => change(at, { pattern: event.target.value })}
          />
          <IconButton
            label="Remove"
            icon={<X size={14} />}
            onClick={once(() => onChange(rules.toSpliced(at, 1)))}
          />
        </div>
      ))}
      <Button
        tone="ghost"
        size="sm"
        onClick={() => {
          // The length before the addition is the index of the new row: with two rules it is 2,
          // and the row at index 2 then gets the focus in its pattern field.
          setAdded(rules.length);
          onChange([...rules, { permission: 'bash', pattern: '' }]);
        }}
      >
        + Add rule
      </Button>
    </>
  );
}
