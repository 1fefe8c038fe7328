/*
 * Edits the list of tools that the CTO may run without asking, and shows first steps until the CTO
 * is enabled. The list is stored as an array but edited as text: it is joined with line breaks for
 * the draft and split again on saving.
 */
import { Field } from '../../foundation/kit/form.tsx';
import { listOf } from '../../rules/values.ts';
import { saveSetting } from '../apply-setting.ts';
import { useConfigValue } from '../config-values.ts';
import { useDraft } from '../fields/use-draft.ts';
import { GroupCard, Intro } from '../page-parts.tsx';

const KEY = 'cto.trustedActions';

function saveTrustedActions(text: string): Promise<boolean> {
  // For 'a, b', a blank line and 'c' this gives a, b and c: the trim removes the space and the
  // filter drops the blank. Order and duplicates stay, and an empty text saves an empty list.
  const names = text
    .split(/[\n,]/)
    .map(name => name.trim())
    .filter(Boolean);
  return saveSetting({ [KEY]: names }, `err-${KEY}`, "Couldn't set trusted actions.");
}

export function CtoSection() {
  const enabled = useConfigValue('cto.enabled');
  const { input } = useDraft(listOf(useConfigValue(KEY)).join('\n'), saveTrustedActions);
  return (
    <>
      {!enabled && (
        <GroupCard title="First call">
          <Intro>
            Set up the on-call CTO: toggle <b>On-call CTO enabled</b> above, pick its model + voice so it can
            answer, then add tools to <b>Trusted actions</b> to let it run them without asking for a go-ahead.
            Untrusted tools pause and ask you first during a call.
          </Intro>
        </GroupCard>
      )}
      <GroupCard title="Trusted actions (allowlist)">
        <Intro>
          Tool names the CTO may run without pausing for your spoken go-ahead. One per line. Empty = ask
          before every gated tool.
        </Intro>
        <Field
          {...input}
          id="cto-trusted-actions"
          ariaLabel="Trusted actions"
          multiline
          rows={6}
          placeholder={'e.g.\nlist_sessions\nlist_projects'}
        />
      </GroupCard>
    </>
  );
}
