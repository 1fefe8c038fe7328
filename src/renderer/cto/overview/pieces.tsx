/*
 * Holds two small parts that the dashboard's sections share: preformatted text with links, and a
 * button that runs a promise.
 */
import { Button } from '../../foundation/kit/buttons.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { Linkified } from '../../transcript/text/links.tsx';
import styles from '../panel.module.css';

export const Detail = ({ text }: { text: string }) => (
  <pre className={styles.detail}>
    <Linkified text={text} schemeless={false} />
  </pre>
);

type ActionButtonProps = Partial<Parameters<typeof Button>[0]> & { act: () => Promise<unknown> };

/** A second press does nothing until the first has ended. */
export function ActionButton({ act, tone = 'default', ariaDisabled, ...button }: ActionButtonProps) {
  const { run, busy } = useBusy(act);
  // `ariaDisabled` is taken out of the spread above, so that it adds to `busy` and can't override
  // it.
  return <Button tone={tone} ariaDisabled={busy || ariaDisabled} onClick={() => run()} {...button} />;
}
