import { memo, use } from 'react';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import { PathCandidate } from './file-link.tsx';
import { findLinks, type Schemeless, splitAtLinks } from './find-links.ts';
import { findPaths } from './find-paths.ts';
import { ExplorerOwnerContext } from './resolve-paths.ts';

interface LinkifiedProps {
  text: string;
  schemeless?: Schemeless;
  /** Files of the box become links too. */
  paths?: boolean;
}

/** Plain text, in which web addresses are links. */
export const Linkified = memo(function Linkified({ text, schemeless, paths }: LinkifiedProps) {
  const links = findLinks(text, schemeless);
  const files = paths && use(ExplorerOwnerContext) ? findPaths(text, links) : [];
  const found = [...links, ...files].sort((a, b) => a.start - b.start);
  return splitAtLinks(text, found).map((piece, index) => {
    if (typeof piece === 'string') return piece;
    return 'href' in piece ? (
      <ExternalLink key={index} href={piece.href}>
        {piece.text}
      </ExternalLink>
    ) : (
      // Or the first signs of a path would stand behind it in a text from right to left.
      <bdi key={index} dir="ltr">
        <PathCandidate to={piece} mono>
          {piece.raw}
        </PathCandidate>
      </bdi>
    );
  });
});
