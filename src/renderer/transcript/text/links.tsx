import { memo } from 'react';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import { findLinks, type Schemeless, splitAtLinks } from './find-links.ts';

interface LinkifiedProps {
  text: string;
  schemeless?: Schemeless;
}

/** Plain text, in which web addresses are links. */
export const Linkified = memo(function Linkified({ text, schemeless }: LinkifiedProps) {
  return splitAtLinks(text, findLinks(text, schemeless)).map((piece, index) =>
    typeof piece === 'string' ? (
      piece
    ) : (
      <ExternalLink key={index} href={piece.href}>
        {piece.text}
      </ExternalLink>
    ),
  );
});
