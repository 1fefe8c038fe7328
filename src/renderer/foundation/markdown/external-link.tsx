import type { AnchorHTMLAttributes, MouseEvent } from 'react';
import { openableUrlOrNull } from '../../../shared/outgoing-links.ts';
import { getBreloPreload } from '../bridge.ts';
import { classes } from '../kit/classes.ts';
import styles from './markdown.module.css';

/** Opens in the system's browser. An address that isn't for it leaves the content alone. */
export function ExternalLink({
  href,
  className,
  children,
  ...attributes
}: AnchorHTMLAttributes<HTMLAnchorElement>) {
  if (!href || openableUrlOrNull(href) === null) return children;

  const open = (event: MouseEvent) => {
    // Links often lie in rows that open by a click.
    event.stopPropagation();
    const openExternal = getBreloPreload()?.openExternal;
    if (!openExternal) return;
    event.preventDefault();
    openExternal(href).catch(error => console.error("[link] couldn't open the address:", error));
  };
  return (
    <a
      {...attributes}
      href={href}
      target="_blank"
      rel="noreferrer"
      className={classes(styles.link, className)}
      onClick={open}
    >
      {children}
    </a>
  );
}
