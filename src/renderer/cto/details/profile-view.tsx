/*
 * Shows what has been inferred about the user: sensitive inferences, skills, interaction and daily
 * rhythm on one tab, journal entries on the other. One read supplies both tabs, and its reload is
 * handed down to the parts that change something. Those changes share a pattern: attempt gets the
 * call, the reload and a test that recognizes the wanted result in a profile. The skill being
 * edited is held in the profile tab, so it lasts while that tab is merely hidden.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { ProfileRender, Rhythm } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs, useAgeTick } from '../../foundation/clock.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Segmented } from '../../foundation/kit/form.tsx';
import { Tag } from '../../foundation/kit/labels.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { type Read, useRead } from '../../foundation/use-read.ts';
import { attempt } from '../attempt.ts';
import { Section } from '../frame.tsx';
import panel from '../panel.module.css';
import styles from './page.module.css';
import { Faint, Page, Unread } from './page.tsx';
import { SkillRow } from './skill-row.tsx';
import { tell, tellFailure, toldRead } from './telling.ts';
import { clampUnit, interactionPairs, peakChip, relativeTime, rhythmLine, typedNumber } from './wording.ts';

/** The one between the time zone and its confidence, which has no spaces of its own. */
const TIGHT_DOT = /(?<=\d)(·)/;

/**
 * Made once, outside the component, so each render passes the same function to useRead.
 */
const readProfile = toldRead('the profile', () => boxApi().ctoProfileGet());

export function ProfileView({ onBack }: { onBack: () => void }) {
  const [tab, setTab] = useState<'profile' | 'journal'>('profile');
  const read = useRead('cto-profile', readProfile);
  // Null after a failed read even if older data is held, so the error shows in place of the
  // content.
  const profile = read.error ? null : read.data;
  // Undefined before the first answer and 0 for an empty journal; the tab's label leaves out the
  // count in both cases.
  const entries = read.data?.journal.length;
  const tabs = [
    { id: 'profile', label: 'Profile' },
    { id: 'journal', label: entries ? `Journal (${entries})` : 'Journal' },
  ] as const;
  // The profile tab is hidden instead of removed, which keeps a half-typed skill value through a
  // change of tab or a failed read. The last notice stands outside both tabs and looks at skills,
  // journal and sensitive inferences together, not at the rhythm.
  return (
    <Page
      title="Profile & rhythm"
      onBack={onBack}
      tabs={<Segmented label="Profile & rhythm" options={tabs} value={tab} onChange={setTab} />}
    >
      {!profile && <Unread what="the profile" {...read} />}
      {read.data && (
        <div className={styles.parts} hidden={!profile || tab !== 'profile'}>
          <ProfileTab profile={read.data} reload={read.reload} />
        </div>
      )}
      {profile && tab === 'journal' && (
        <Section>
          {entries === 0 && <Faint>No journal entries yet.</Faint>}
          {profile.journal.map(entry => (
            <JournalEntry key={entry.id} {...entry} reload={read.reload} />
          ))}
        </Section>
      )}
      {profile && profile.skills.length + profile.journal.length + profile.sensitive.length === 0 && (
        <Faint>Nothing here yet — the CTO fills this in as it learns.</Faint>
      )}
    </Page>
  );
}

type Reload = Pick<Read<ProfileRender>, 'reload'>;

function ProfileTab({ profile, reload }: Reload & { profile: ProfileRender }) {
  const { sensitive, skills, interaction, rhythm } = profile;
  // The skill being edited and its text as typed, or null. One editor for all skills: typing in
  // another row replaces it.
  const [editor, setEditor] = useState<{ dimension: string; text: string } | null>(null);
  const saveEdit = useBusy(async () => {
    const typed = typedNumber(editor?.text ?? '');
    // Text that gives no number ends here with a message; nothing is sent and the editor stays
    // open.
    if (!editor || typed === null) return tellFailure('Enter a number between 0 and 1');
    // Fixed before sending, so the call, the test below and the closing message use the same
    // bounded value whatever is typed meanwhile.
    const edit = { dimension: editor.dimension, value: clampUnit(typed) };
    // The edit counts as done when this dimension carries exactly the number that was sent. A
    // value stated as text never equals it.
    const isStated = ({ skills }: ProfileRender) =>
      skills.some(skill => skill.dimension === edit.dimension && skill.statedValue === edit.value);
    const send = () => boxApi().ctoProfileEdit(edit);
    if (!(await attempt('save the edit', send, { refused: 'Edit failed' }, { reload, isDone: isStated })))
      return;
    // Each keystroke makes a new editor object, so this compares identity: if the text was changed
    // or another skill opened while saving, the editor stays open with the newer input.
    setEditor(open => (open === editor ? null : open));
    tell(`Stated ${edit.dimension} as ${edit.value}`, `cto-edit-ok-${edit.dimension}`);
  });
  const pairs = interactionPairs(interaction);
  // A row gets its text only if its dimension is the one being edited, and null otherwise; a null
  // coming back through onType closes the editor. The rhythm is left out until at least one day
  // has been counted.
  return (
    <>
      {sensitive.length > 0 && (
        <Section
          title="Sensitive"
          note="Inferred, not stored against you — shown only here, deletable. A deletion suppresses that inference for 90 days."
        >
          {sensitive.map(each => (
            <Inference key={each.class} inference={each} reload={reload} />
          ))}
        </Section>
      )}
      <Section title="Skills">
        {skills.length === 0 && (
          <Faint>No skills inferred yet — they appear after the CTO has seen your work.</Faint>
        )}
        {skills.map(skill => (
          <SkillRow
            key={skill.dimension}
            skill={skill}
            typed={editor?.dimension === skill.dimension ? editor.text : null}
            onType={text => setEditor(text === null ? null : { dimension: skill.dimension, text })}
            onSave={() => saveEdit.run()}
          />
        ))}
      </Section>
      {pairs.length > 0 && (
        <Section title="Interaction">
          <div className={styles.pairs}>
            {pairs.map(([label, text]) => (
              <div key={label} className={styles.between}>
                <span>{label}</span>
                <span className={styles.name}>{text}</span>
              </div>
            ))}
          </div>
        </Section>
      )}
      {rhythm.dayCount > 0 && <RhythmSection rhythm={rhythm} />}
    </>
  );
}

/**
 * An inference is known by its class, which is the row's key, what the call sends and what the
 * test looks for.
 */
function Inference({ inference, reload }: Reload & { inference: ProfileRender['sensitive'][number] }) {
  const suppress = useBusy(async () => {
    const send = () => boxApi().ctoProfileSuppress({ inference: inference.class });
    // Done when no inference of this class is left; an empty list passes too.
    const isDone = ({ sensitive }: ProfileRender) => sensitive.every(each => each.class !== inference.class);
    if (await attempt('delete the inference', send, { refused: "Couldn't delete" }, { reload, isDone }))
      tell('Sensitive inference deleted for 90 days', `cto-sup-ok-${inference.class}`);
  });
  return (
    <div className={styles.row}>
      <Tag size="sm">{inference.label}</Tag>
      <span className={styles.text}>{inference.text}</span>
      <Button
        tone="danger"
        size="sm"
        hook={panel.flushEnd}
        title="Delete this inference (90-day suppression)"
        ariaDisabled={suppress.busy}
        onClick={() => suppress.run()}
      >
        Delete
      </Button>
    </div>
  );
}

function RhythmSection({ rhythm }: { rhythm: Rhythm }) {
  // The 1 keeps the divisor above zero when the counts are all 0, and gives a usable maximum when
  // the histogram is empty.
  const most = Math.max(1, ...rhythm.histogram);
  // Heights are relative to the busiest hour: with a maximum of 8, a count of 2 gives 25%. A count
  // of 0 still gets 2%, so its hour leaves a visible mark. The title begins with the hour, which
  // makes it unique enough to be the key.
  const bars = rhythm.histogram.map((count, hour) => ({
    title: `${hour}:00 − ${count}`,
    height: `${Math.max(2, (100 * count) / most)}%`,
  }));
  // The pattern's capturing group makes split keep the dot as a piece of its own: "5·x" becomes
  // "5", "·", "x". That is why the piece at index 1 gets the dot's style. A line without a match
  // stays one piece at index 0.
  return (
    <Section title="Rhythm">
      <div className={styles.pairs}>
        <p>
          {rhythmLine(rhythm)
            .split(TIGHT_DOT)
            .map((piece, at) => (
              <span key={piece} className={classes(at === 1 && styles.dot)}>
                {piece}
              </span>
            ))}
        </p>
        {rhythm.components.length > 0 && (
          <div className={styles.wrap}>
            Workday peaks:
            {rhythm.components.map(peakChip).map(({ text, title }) => (
              <span key={title} className={styles.ref} title={title}>
                {text}
              </span>
            ))}
          </div>
        )}
        <div className={styles.histogram}>
          {bars.map(({ title, height }) => (
            <i key={title} title={title} style={{ height }} />
          ))}
        </div>
        <div className={classes(styles.between, styles.mono, styles.small)}>
          <span>0:00</span>
          <span>12:00</span>
          <span>24:00</span>
        </div>
      </div>
    </Section>
  );
}

function JournalEntry({ id, text, created, refs, reload }: Reload & ProfileRender['journal'][number]) {
  // The age below is worked out from the clock at each render, so the entry has to be drawn again
  // from time to time for it to move on.
  useAgeTick();
  const deletion = useBusy(async () => {
    // Done when the id is gone from the journal, so an entry that had already vanished counts as
    // deleted.
    const isDone = ({ journal }: ProfileRender) => journal.every(entry => entry.id !== id);
    const send = () => boxApi().ctoJournalDelete({ id });
    // The result is not looked at: a success is not announced, unlike the deletion of an
    // inference.
    await attempt('delete the entry', send, {}, { reload, isDone });
  });
  // A creation time of 0 stands for a missing one and shows no age. At most three references
  // follow, as plain text, and the rest are left out.
  return (
    <div className={styles.row}>
      <div className={styles.text}>
        {text}
        <div className={styles.small}>
          {[created > 0 && relativeTime(created, nowMs()), ...refs.slice(0, 3)].filter(Boolean).join(' · ')}
        </div>
      </div>
      <IconButton label="Delete this journal entry" icon={<X />} onClick={() => deletion.run()} />
    </div>
  );
}
