/*
 * Lets the user put files into a message and shows how they fare. None of the components keeps the
 * files: what is chosen, removed, accepted or discarded goes to the owner through a callback, and
 * comes back as changed props. A hidden file input does the choosing, a strip of chips follows the
 * attachments by their status, and a second strip offers screenshots that become part of the
 * message only when they are accepted.
 */
import { Paperclip, X } from 'lucide-react';
import { type RefObject, useRef } from 'react';
import { Button, IconButton } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { useSelectedIntoView } from '../foundation/kit/menu.tsx';
import { Spin } from '../foundation/kit/progress.tsx';
import { PRESSES_REPEAT } from '../foundation/kit/stray-presses.ts';
import type { ComposerAttachment, PendingScreenshot } from '../foundation/store/state.ts';
import styles from './attachment-strip.module.css';

interface AttachButtonProps {
  label?: string;
  /** Has the focus when the chooser has closed. */
  fieldRef?: RefObject<HTMLElement | null>;
  onFiles: (files: File[]) => void;
}

export function AttachButton({ label = 'Attach files', fieldRef, onFiles }: AttachButtonProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const choose = () => {
    // The focus moves before the chooser opens, so that the field and not the button is what had
    // it last.
    fieldRef?.current?.focus();
    chooser.current?.click();
  };
  return (
    <>
      <IconButton label={label} icon={<Paperclip />} onClick={choose} />
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // The files are copied into an array first, because the input's own list is emptied
          // together with its value.
          const files = [...(currentTarget.files ?? [])];
          // Emptied, so that the same file can be chosen again.
          currentTarget.value = '';
          // A choice that left the input without files is not passed on.
          if (files.length) onFiles(files);
        }}
      />
    </>
  );
}

/**
 * A chip looks its class up by status, so a new status needs an entry here.
 */
const CHIP_TONES = { uploading: styles.busy, ready: styles.ready, error: styles.failed };

interface AttachmentStripProps {
  attachments: readonly ComposerAttachment[];
  onRemove: (attachment: ComposerAttachment) => void;
}

export function AttachmentStrip({ attachments, onRemove }: AttachmentStripProps) {
  // A file that failed is not sent, so it must be seen; else it is the newest that shows.
  const wanted = attachments.findLast(({ status }) => status === 'error') ?? attachments.at(-1);
  // Without attachments `wanted` is undefined and no list is drawn. Of three files that are ready,
  // failed and uploading, the second is kept in sight. Once it is removed, the third is.
  return (
    wanted && (
      <ul className={styles.strip} {...PRESSES_REPEAT}>
        {attachments.map(attachment => (
          <AttachmentChip
            key={attachment.id}
            attachment={attachment}
            inSight={attachment === wanted}
            onRemove={onRemove}
          />
        ))}
      </ul>
    )
  );
}

/**
 * Only one chip of a strip has `inSight` set, since it is compared by identity with the one that
 * is wanted.
 */
interface AttachmentChipProps extends Pick<AttachmentStripProps, 'onRemove'> {
  attachment: ComposerAttachment;
  inSight: boolean;
}

/**
 * The tooltip changes with the status: the reason of a failure, else the path on the box once it
 * is known, else the name. The reason also stands in the chip itself, so it can be read without
 * hovering. The remove button is there in every status, also during an upload, and whoever handles
 * `onRemove` has to end that upload.
 */
function AttachmentChip({ attachment, inSight, onRemove }: AttachmentChipProps) {
  const { status, filename, errorMsg, remotePath } = attachment;
  return (
    <li
      ref={useSelectedIntoView<HTMLLIElement>(inSight)}
      className={classes(styles.file, CHIP_TONES[status])}
      title={status === 'error' ? errorMsg : (remotePath ?? filename)}
    >
      {status === 'uploading' && <Spin size={12} />}
      <span className={styles.name}>{filename}</span>
      {status === 'error' && errorMsg && <span className={styles.why}>{errorMsg}</span>}
      <button
        type="button"
        title="Remove"
        aria-label="Remove attachment"
        onClick={() => onRemove(attachment)}
      >
        <X size={12} />
      </button>
    </li>
  );
}

interface PendingScreenshotStripProps {
  screenshots: readonly PendingScreenshot[];
  /**
   * Takes a list in both cases: one screenshot when its picture is pressed, all of them from the
   * button below.
   */
  onAccept: (screenshots: readonly PendingScreenshot[]) => void;
  onDiscard: (id: string) => void;
}

/** Screenshots that the desktop has noticed, offered to the message. */
export const PendingScreenshotStrip = ({ screenshots, onAccept, onDiscard }: PendingScreenshotStripProps) =>
  screenshots.length > 0 && (
    <div className={styles.shots} {...PRESSES_REPEAT}>
      {screenshots.map(shot => {
        // The picture has an empty `alt`, so the button's name has to come from this text.
        const offer = `Add ${shot.filename} to the message`;
        return (
          <span key={shot.id} className={styles.shot}>
            <button type="button" title={offer} aria-label={offer} onClick={() => onAccept([shot])}>
              <img src={shot.previewUrl} alt="" />
            </button>
            <button
              type="button"
              className={styles.discard}
              title="Discard"
              aria-label={`Discard ${shot.filename}`}
              onClick={() => onDiscard(shot.id)}
            >
              <X size={12} />
            </button>
          </span>
        );
      })}
      <Button tone="default" size="sm" onClick={() => onAccept(screenshots)}>
        {screenshots.length === 1 ? 'Add to chat' : `Add all ${screenshots.length}`}
      </Button>
    </div>
  );
