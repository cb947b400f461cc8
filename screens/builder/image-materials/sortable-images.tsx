import { type DragEvent, type ReactNode, useState } from 'react';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';

interface Props {
  images: DraftAsset[];
  /** The images may be dragged onto each other. */
  sortable: boolean;
  busy: boolean;
  move: (moved: string, onto: string) => void;
  /** The content for each image, in the same order. Dragging doesn't draw it again. */
  children: ReactNode[];
}

/** The image that is being dragged, and the image whose place it will take. */
interface Drag {
  moved: string;
  onto?: string;
}

export function SortableImages({ images, sortable, busy, move, children }: Props) {
  const [drag, setDrag] = useState<Drag | null>(null);

  // Between two images, the last one is still the target.
  const target = (event: DragEvent) => (event.target as Element).closest('li')?.dataset.imageId ?? drag?.onto;
  const over = (event: DragEvent) => {
    if (!drag) return;
    event.preventDefault();
    const onto = target(event);
    if (onto !== drag.onto) setDrag({ ...drag, onto });
  };
  const leave = (event: DragEvent) => {
    if (drag && !event.currentTarget.contains(event.relatedTarget as Node | null))
      setDrag({ moved: drag.moved });
  };
  const drop = (event: DragEvent) => {
    event.preventDefault();
    setDrag(null);
    const onto = target(event);
    if (drag && onto && onto !== drag.moved) move(drag.moved, onto);
  };

  const start = images.findIndex(({ id }) => id === drag?.moved);
  const landing = (id: string, index: number) => {
    if (drag?.onto !== id || index === start) return;
    return index > start ? 'after' : 'before';
  };
  return (
    <ul
      className="image-list"
      aria-busy={busy}
      // A quick drag may end before the first `dragover`.
      onDragEnter={over}
      onDragOver={over}
      onDragLeave={leave}
      onDrop={drop}
    >
      {images.map(({ id }, index) => (
        <li
          key={id}
          className="image-card"
          data-image-id={id}
          data-dragged={drag?.moved === id}
          data-landing={landing(id, index)}
          draggable={sortable}
          onDragStart={() => setDrag({ moved: id })}
          onDragEnd={() => setDrag(null)}
        >
          {children[index]}
        </li>
      ))}
    </ul>
  );
}
