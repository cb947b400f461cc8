/*
 * Lets an element take dropped files and marks it while they are over it.
 */
import { type DragEvent, useState } from 'react';

/** The properties of an element on which files can be dropped. */
export function useDrop(take: (files: File[]) => void, disabled: boolean) {
  const [isOver, setIsOver] = useState(false);
  const isTaken = ({ dataTransfer }: DragEvent) => !disabled && dataTransfer.types.includes('Files');
  const over = (event: DragEvent) => {
    if (!isTaken(event)) return;
    // Without this, the browser refuses the drop.
    event.preventDefault();
    setIsOver(true);
  };
  return {
    'data-drop': isOver,
    onDragEnter: over,
    onDragOver: over,
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // Moving onto a child also fires this event. Outside the window `relatedTarget` is null,
      // which isn't contained, so the mark goes.
      if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
    },
    onDrop: (event: DragEvent) => {
      setIsOver(false);
      if (!isTaken(event)) return;
      event.preventDefault();
      take([...event.dataTransfer.files]);
    },
  };
}
