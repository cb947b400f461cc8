import type { ComponentProps } from 'react';
import { RunButton } from '../../kit/actions/index.ts';

/** Deletes what the assistant remembers. It stands back until the seller turns to it. */
export function ForgetButton(button: ComponentProps<typeof RunButton>) {
  return (
    <RunButton
      type="text"
      size="small"
      icon={null}
      className="forget-button"
      uiRole="delete"
      disabledReason="正在删除，请稍候"
      {...button}
    />
  );
}
