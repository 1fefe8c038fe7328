/*
 * Draws a call entirely from its store and keeps no state of its own. CallApp subscribes to the
 * whole state, so each change redraws the spend, the status line, the transcript and the controls.
 * Clicks go straight to the call's handlers, and their effect returns through the same
 * subscription. Once the call has ended, hanging up is the one control still enabled.
 */
import { Hand, Mic, MicOff, Pause, PhoneOff } from 'lucide-react';
import { useStore } from 'zustand';
import { classes } from '../foundation/kit/classes.ts';
import type { Call } from './call.ts';
import styles from './call-app.module.css';
import type { CallState } from './call-state.ts';

/**
 * The handlers are passed without a wrapper, which works because Call defines them as arrow
 * functions; as ordinary methods they would lose their this. An index is enough as a key for
 * transcript lines, since lines are only appended or the last one extended.
 */
export function CallApp({ call }: { call: Call }) {
  const state = useStore(call.store);
  const { status, spend, transcript, listening, ended } = state;
  return (
    <main className={styles.call} data-status={status}>
      <header className={styles.header}>
        <i className={styles.dot} />
        <h1>On-call CTO</h1>
        {spend > 0 && <span className={styles.spend}>${spend.toFixed(2)}</span>}
      </header>
      <div className={styles.state} role="status">
        <StateLine {...state} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it. */}
      <div className={styles.transcript} role="log" aria-label="Transcript" tabIndex={0}>
        <div>
          {transcript.map(({ role, text }, i) => (
            <p key={i} className={classes(styles.line, role === 'user' && styles.own)}>
              <b>{role === 'user' ? 'You' : 'CTO'}</b>
              {text}
            </p>
          ))}
        </div>
      </div>
      <div className={styles.controls}>
        <button
          type="button"
          className={listening ? styles.ok : styles.warn}
          title={listening ? 'Mute' : 'Unmute'}
          disabled={ended}
          onClick={call.toggleListening}
        >
          {listening ? <Mic size={16} /> : <MicOff size={16} />}
          {listening ? 'Mute' : 'Talk'}
        </button>
        <button type="button" title="Barge in" disabled={ended} onClick={call.barge}>
          <Hand size={16} />
          Barge
        </button>
        <button type="button" title="Park" disabled={ended} onClick={call.park}>
          <Pause size={16} />
          Park
        </button>
        <button type="button" className={styles.danger} title="Hang up" onClick={call.hangUp}>
          <PhoneOff size={16} />
          Hang up
        </button>
      </div>
    </main>
  );
}

/**
 * The order of the tests is the priority: an error hides a pending confirmation or a working tool,
 * whatever the status says.
 */
function StateLine({ error, status, confirm, working }: CallState) {
  if (error) return <p className={styles.error}>{error}</p>;
  // Both are needed, because a state frame can move the status on while the confirmation is still
  // held.
  if (status === 'confirm' && confirm) {
    return (
      <p className={styles.confirm}>
        {confirm.preview}
        <small>Go ahead, or say "no".</small>
      </p>
    );
  }
  if (status === 'working' && working) return <p className={styles.working}>Working… {working}</p>;
  return <p>{status === 'listening' ? 'Listening' : 'Connect…'}</p>;
}
