import breloMark from '../theme/mark.svg?inline';

/** The product mark's address. */
export { breloMark };

/** The mark in a line of text. */
export const BreloMark = ({ size = 12 }: { size?: number }) => (
  <img src={breloMark} width={size} height={size} alt="" style={{ display: 'inline-block' }} />
);
