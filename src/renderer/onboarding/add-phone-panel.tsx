/*
 * Asks the server for a pairing code and shows it as text, as a QR image and with a countdown. A
 * clock tick re-renders the panel, each render compares the expiry with the current time, and an
 * effect asks for another code once the present one has lapsed. The button and the effect share
 * one function, which lets a single request run at a time. A failed request takes the place of the
 * code as an error value.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { isSubmittableCode } from '../../shared/claim.ts';
import { isValidBoxToken } from '../../shared/transport.ts';
import { boxApi } from '../foundation/api.ts';
import { nowMs, useClockTick, WORKING_TICK_MS } from '../foundation/clock.ts';
import { savedServer } from '../foundation/credentials.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { useRead } from '../foundation/use-read.ts';
import { messageOf } from '../rules/failures.ts';
import { formatElapsedClock } from '../rules/format.ts';
import { textIn } from '../rules/values.ts';
import styles from './add-phone-panel.module.css';
import { buildUniversalPairLink, resolveQrServerOverride } from './phone-link.ts';

async function mintCode() {
  const answer = await boxApi().authPair();
  if (!answer?.ok || !isValidBoxToken(answer.boxId) || !isSubmittableCode(answer.pairingCode)) {
    // The server's own wording is used when it refused and gave readable text; a malformed answer
    // gets the general message.
    throw new Error((answer?.ok === false && textIn(answer.error)) || 'Unexpected response from the server.');
  }
  // An unreadable date gives NaN. `NaN > nowMs()` is false, so such a code is shown without a
  // countdown and isn't renewed.
  const expiry = new Date(answer.expiresAt).getTime();
  // Where the clocks differ, every code arrives expired: renewing those would never end.
  return { boxId: answer.boxId, code: answer.pairingCode, expiry, renews: expiry > nowMs() };
}

type Minted = Awaited<ReturnType<typeof mintCode>>;

/** Shows a fresh pairing code for a phone, for as long as it is on screen. */
export function AddPhonePanel() {
  const [pairing, setPairing] = useState<Minted | { error: string } | null>(null);
  const [minting, setMinting] = useState(false);
  // A ref changes at once, whereas `minting` keeps its old value until the next render, so two
  // calls from one render could both pass a test on it.
  const underWay = useRef(false);
  const mint = async () => {
    if (underWay.current) return;
    underWay.current = true;
    setMinting(true);
    // Turning a failure into a value lets the two resets below run, so a later call isn't locked
    // out.
    setPairing(await mintCode().catch(error => ({ error: messageOf(error) })));
    setMinting(false);
    underWay.current = false;
  };
  const minted = pairing && 'code' in pairing ? pairing : null;

  // Expiry and countdown are worked out during render, so they move on only when something renders
  // the panel again.
  useClockTick(WORKING_TICK_MS);
  // An error is neither null nor renewable, so a failed request isn't repeated on every tick.
  const isDue = pairing === null || (minted?.renews === true && nowMs() >= minted.expiry);
  // `mint` is a new function on each render. As an effect event it stays out of the dependencies,
  // and the effect runs when `isDue` flips rather than on every tick.
  const renew = useEffectEvent(mint);
  useEffect(() => {
    if (isDue) void renew();
  }, [isDue]);

  return (
    <div className={styles.panel}>
      <p>Add a phone. Point its camera at this code — it refreshes on its own every five minutes.</p>
      {pairing === null && <p className={styles.placeholder}>Generating pairing code…</p>}
      {pairing && 'error' in pairing && <ErrorLine message={pairing.error} />}
      {minted && (
        <div className={styles.pairing}>
          <PairingQR boxId={minted.boxId} code={minted.code} />
          <div className={styles.facts}>
            <p>
              <span className={styles.label}>Code:</span> <code className={styles.code}>{minted.code}</code>
            </p>
            <p>
              <span className={styles.label}>Server ID:</span> <code>{minted.boxId}</code>
            </p>
            {!Number.isNaN(minted.expiry) && (
              <PairingCountdown seconds={Math.floor((minted.expiry - nowMs()) / 1000)} />
            )}
            <Button tone="default" disabled={minting} onClick={mint}>
              {minting ? 'Refreshing…' : 'Refresh code'}
            </Button>
          </div>
        </div>
      )}
      <p className={styles.note}>
        {minted
          ? 'Prefer to type it? Enter the six digits and the Server ID above on your phone instead of scanning.'
          : 'Prefer to type it? Enter the six-digit code on your phone instead of scanning.'}
      </p>
    </div>
  );
}

function PairingQR({ boxId, code }: { boxId: string; code: string }) {
  const link = buildUniversalPairLink({ boxId, code, serverUrl: resolveQrServerOverride(savedServer()) });
  // The QR library is loaded on demand, when an image is first drawn.
  const { data, error } = useRead(link, async () =>
    (await import('qrcode')).default.toDataURL(link, { width: 200, margin: 2 }),
  );
  if (data) return <img className={styles.qr} src={data} alt={`Pairing QR: ${code}`} />;
  return (
    <p className={styles.placeholder}>{error === null ? 'Generating…' : `QR generation failed: ${error}`}</p>
  );
}

/**
 * The seconds arrive rounded down: with 500 ms left they are 0 and the text already says expired.
 * The urgent style starts at 59.
 */
const PairingCountdown = ({ seconds }: { seconds: number }) => (
  <p className={seconds < 60 ? styles.urgent : undefined}>
    {seconds > 0 ? `Expires in ${formatElapsedClock(seconds)}` : 'Expired. Generate a new code.'}
  </p>
);
