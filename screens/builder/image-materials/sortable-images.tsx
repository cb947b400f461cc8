import { type DragEvent, type ReactNode, useState } from 'react';
import type { DraftAsset } from '../../../contract/drafts.ts';

interface Props {
  images: DraftAsset[];
  /** The images may be dragged onto each other. */
  sortable: boolean;
  busy: boolean;
  move: (moved: string, onto: string) => void;
  /** What stands for each image, in the same order. Dragging renders none of it again. */
  children: ReactNode[];
}

/** An image that is being dragged, and the one whose place it takes when it is let go. */
interface Drag {
  moved: string;
  onto?: string;
}

export function SortableImages({ images, sortable, busy, move, children }: Props) {
  const [drag, setDrag] = useState<Drag | null>(null);

  // Between two images the last one stays the target.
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
      // A quick drag is let go before the browser has asked a second time.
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
