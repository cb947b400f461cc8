import { Tooltip } from 'antd';
import { type Ref, useEffect, useImperativeHandle, useState, useSyncExternalStore } from 'react';
import { followOpenTexts, refusedTextAtCursor } from './unsaved-texts.ts';

/** For a text that can lie above the field that the seller clicks next. */
export const CLICKED_THROUGH = { root: { pointerEvents: 'none' } } as const;

/** A dialog that was opened from a drawer lies above other tips. Toasts are at 2010. */
const ABOVE_DIALOGS = 2000;

/** Says beside the field with the cursor why its text was refused. */
export function RefusalTip() {
  const refused = useSyncExternalStore(followOpenTexts, refusedTextAtCursor);
  const field = refused?.field;
  const [isInSight, setIsInSight] = useState(true);
  useEffect(() => refused?.hideToast(), [refused]);
  useEffect(() => {
    if (!field) return undefined;
    const observer = new IntersectionObserver(([entry]) => setIsInSight(entry?.isIntersecting ?? true));
    observer.observe(field);
    return () => observer.disconnect();
  }, [field]);
  if (!refused) return null;
  return (
    <Tooltip
      open={isInSight}
      placement="topLeft"
      zIndex={ABOVE_DIALOGS}
      styles={CLICKED_THROUGH}
      title={<span role="alert">{refused.refusal}</span>}
    >
      <Place field={refused.field} />
    </Tooltip>
  );
}

/** The tip belongs to a field that another component has drawn. */
function Place({ field, ref }: { field: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => field, [field]);
  return null;
}
