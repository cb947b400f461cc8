import { Tooltip } from 'antd';
import { type Ref, useImperativeHandle, useSyncExternalStore } from 'react';
import { followRefusals, refusalAtCursor } from './refusals.ts';

/** Says beside the field with the cursor why its text was refused. */
export function RefusalTip() {
  const refusal = useSyncExternalStore(followRefusals, refusalAtCursor);
  if (!refusal) return null;
  return (
    <Tooltip open placement="topLeft" title={<span role="alert">{refusal.reason}</span>}>
      <Place field={refusal.field} />
    </Tooltip>
  );
}

/** The tip belongs to a field that another component has drawn. */
function Place({ field, ref }: { field: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => field, [field]);
  return null;
}
