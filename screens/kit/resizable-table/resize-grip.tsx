/*
 * Turns pointer drags and arrow keys on a header's edge into absolute widths for the owner, which
 * sets the limits and draws the result. A drag reports many widths and is done once, at its end; a
 * key press does both at once.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react';

const KEY_STEP = 10;

interface Props {
  /** The name of the column. */
  label: string;
  width: number;
  onResize: (width: number) => void;
  onDone: () => void;
}

/** The strip at the right edge of a column's header. Dragging it makes the column wider or narrower. */
export function ColumnResizeGrip({ label, width, onResize, onDone }: Props) {
  const drag = useRef<{ x: number; width: number } | null>(null);

  const grab = (event: PointerEvent<HTMLElement>) => {
    event.preventDefault();
    event.stopPropagation();
    // Moves are measured from this start, not from the last move: grabbed at 300 with width 120, a
    // pointer at 340 gives 160.
    drag.current = { x: event.clientX, width };
    // Keeps moves and the release coming here after the pointer has left the narrow strip.
    event.currentTarget.setPointerCapture(event.pointerId);
  };
  const move = (event: PointerEvent) => {
    if (drag.current) onResize(drag.current.width + event.clientX - drag.current.x);
  };
  const release = () => {
    // A release without a drag must not store anything.
    if (!drag.current) return;
    drag.current = null;
    onDone();
  };
  const step = (event: KeyboardEvent) => {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    event.stopPropagation();
    onResize(width + direction * KEY_STEP);
    onDone();
  };
  return (
    <span
      className="column-resize-grip"
      role="slider"
      tabIndex={0}
      aria-label={`${label}列宽`}
      aria-valuenow={Math.round(width)}
      onPointerDown={grab}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={step}
      onClick={event => event.stopPropagation()}
    />
  );
}
