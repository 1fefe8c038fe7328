/** What media and widgets share: a card that starts open, and in it a box that has its shape before its content. */
import { TriangleAlert } from 'lucide-react';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { OutputWell } from '../../foundation/kit/layout.tsx';
import { resolveMediaAspect } from '../../rules/media.ts';
import { ToolCard } from '../tools/tool-card.tsx';
import styles from './embed.module.css';

type EmbedCardProps = Pick<ComponentProps<typeof ToolCard>, 'tone' | 'name' | 'arg' | 'meta' | 'children'>;

export function EmbedCard({ children, ...card }: EmbedCardProps) {
  const [isOpen, setOpen] = useState(true);
  return (
    <ToolCard {...card} inWords expanded={isOpen} onToggle={() => setOpen(!isOpen)}>
      {isOpen && (
        <OutputWell variant="attached">
          <div className={styles.content}>{children}</div>
        </OutputWell>
      )}
    </ToolCard>
  );
}

interface EmbedBoxProps {
  shape: Parameters<typeof resolveMediaAspect>[0];
  children?: ReactNode;
}

export const EmbedBox = ({ shape, children }: EmbedBoxProps) => (
  <div className={styles.box} style={{ aspectRatio: resolveMediaAspect(shape) }}>
    {children}
  </div>
);

/** Stands in a box whose content isn't to be had. */
export const DegradedBox = ({ label }: { label: string }) => (
  <p className={styles.degraded}>
    <TriangleAlert size={14} aria-hidden="true" />
    {label}
  </p>
);
