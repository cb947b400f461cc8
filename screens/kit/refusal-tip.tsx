import { Tooltip } from 'antd';
import { type Ref, useEffect, useImperativeHandle, useSyncExternalStore } from 'react';
import { followOpenTexts, refusedTextAtCursor } from './open-texts.ts';

/** Says beside the field with the cursor why its text was refused. */
export function RefusalTip() {
  const refused = useSyncExternalStore(followOpenTexts, refusedTextAtCursor);
  useEffect(() => refused?.hideToast(), [refused]);
  if (!refused) return null;
  return (
    <Tooltip open placement="topLeft" title={<span role="alert">{refused.refusal}</span>}>
      <Place field={refused.field} />
    </Tooltip>
  );
}

/** The tip belongs to a field that another component has drawn. */
function Place({ field, ref }: { field: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => field, [field]);
  return null;
}
