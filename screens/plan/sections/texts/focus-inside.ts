import { useEffect, useRef } from 'react';

/** When the button with the focus disappears with a change of the content, the focus stays in the element around it. */
export function useFocusInside<E extends HTMLElement>(content: string) {
  const around = useRef<E>(null);
  const shown = useRef(content);
  useEffect(() => {
    if (shown.current === content) return;
    shown.current = content;
    if (document.activeElement !== document.body || !around.current) return;
    around.current.tabIndex = -1;
    around.current.focus({ preventScroll: true });
  }, [content]);
  return around;
}
