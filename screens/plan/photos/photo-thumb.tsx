import './photos.css';

interface Props {
  /** From 1. */
  position: number;
  name: string;
  /** A small version. Missing as long as there is none, and empty when the photo can't be shown. */
  preview: string | undefined;
  enlarge(): void;
}

/** A small photo that is shown large after a click. Its place is there before it is. */
export function PhotoThumb({ position, name, preview, enlarge }: Props) {
  return (
    <button
      type="button"
      className="photo-thumb"
      aria-label={`放大第${position}张照片`}
      title={name}
      disabled={!preview}
      onClick={enlarge}
    >
      {preview && <img src={preview} alt={name} decoding="async" draggable={false} />}
    </button>
  );
}
