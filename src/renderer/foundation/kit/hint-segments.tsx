import { Fragment } from 'react';
import styles from './text.module.css';

/** A short plain text, in which a run between backticks is code. */
export const renderHintSegments = (text: string) =>
  text.split(/(`[^`]+`)/).map((piece, index) =>
    index % 2 === 1 ? (
      <code key={index} className={styles.literal}>
        {piece.slice(1, -1)}
      </code>
    ) : (
      <Fragment key={index}>{piece}</Fragment>
    ),
  );
