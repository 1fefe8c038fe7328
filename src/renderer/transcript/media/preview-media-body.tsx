import styles from './preview-media-body.module.css';

interface PreviewMediaBodyProps {
  kind: 'image' | 'video';
  url: string;
  label: string;
  /** Hears a picture's own size once it has loaded. */
  onDims?: (width: number, height: number) => void;
  /** Hears that the bytes are no picture or film that the page can show. */
  onError?: () => void;
}

/** A picture or a film in the middle of the room that it gets, never enlarged. */
export const PreviewMediaBody = ({ kind, url, label, onDims, onError }: PreviewMediaBodyProps) => (
  <div className={styles.room}>
    {kind === 'image' ? (
      <img
        src={url}
        alt={label}
        onLoad={({ currentTarget }) => onDims?.(currentTarget.naturalWidth, currentTarget.naturalHeight)}
        onError={onError}
      />
    ) : (
      // biome-ignore lint/a11y/useMediaCaption: the box has no captions for its films.
      <video src={url} title={label} controls preload="metadata" onError={onError} />
    )}
  </div>
);
