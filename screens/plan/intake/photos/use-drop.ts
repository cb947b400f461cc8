/*
 * Gives an element its drag handlers and a `data-drop` flag, and passes dropped files to `take`; a
 * drag must first be accepted by `over`.
 */
import { type DragEvent, useState } from 'react';

/** The properties of an element on which files can be dropped. */
export function useDrop(take: (files: File[]) => void, disabled: boolean) {
  const [isOver, setIsOver] = useState(false);
  const over = (event: DragEvent) => {
    if (disabled || !event.dataTransfer.types.includes('Files')) return;
    // Without this the browser doesn't allow a drop here.
    event.preventDefault();
    setIsOver(true);
  };
  return {
    'data-drop': isOver,
    onDragEnter: over,
    onDragOver: over,
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // Moving onto a child also fires a leave event, so the flag falls only when the pointer is
      // outside the element.
      if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
    },
    onDrop: (event: DragEvent) => {
      // Set only for an accepted drag, so dragged text keeps its default handling.
      if (!isOver) return;
      event.preventDefault();
      setIsOver(false);
      take([...event.dataTransfer.files]);
    },
  };
}
