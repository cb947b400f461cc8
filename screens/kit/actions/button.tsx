import { Button, Tooltip } from 'antd';
import {
  type ComponentProps,
  createContext,
  type MouseEvent,
  useContext,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { type ActionRecord, startAction, useRunning } from './action-records.ts';
import { childrenText } from './children-text.ts';
import { useFocusReturn } from './focus-return.ts';
import { actionButtonKey } from './keys.ts';
import { ariaHiddenIcon, DEFAULT_ROLE, ROLE_ICONS, type UiRole } from './roles.tsx';

/** Whether the form around a button is being submitted. */
export const FormPendingContext = createContext(false);

/** Why a part of the page can't be used now. Its disabled buttons say so, unless they have a reason of their own. */
export const ClosedReasonContext = createContext('');

export interface ActionButtonProps extends Omit<ComponentProps<typeof Button>, 'onClick'> {
  /**
   * A returned promise keeps the button busy until it settles, and then the banner shows its outcome. When the page shows
   * the outcome itself, return nothing and use `loading`.
   */
  onClick?: (event: MouseEvent<HTMLElement>) => unknown;
  /** Tells the user why the button is disabled. */
  disabledReason?: string;
  uiRole?: UiRole;
}

/** The button that was clicked last. */
let clicked: object | null = null;

/** A button whose click runs as a tracked action. It is busy meanwhile, so that nothing is started twice. */
export function ActionButton({
  onClick,
  children,
  loading,
  disabled,
  disabledReason,
  uiRole,
  autoFocus,
  ref,
  ...button
}: ActionButtonProps) {
  const control = useRef<HTMLButtonElement>(null);
  useImperativeHandle(ref, () => control.current as HTMLButtonElement);
  // Only once. The new element after each disabled time would take the cursor out of the field in which the seller types.
  useEffect(() => {
    if (autoFocus) control.current?.focus();
  }, [autoFocus]);

  const [lastRun, setLastRun] = useState<ActionRecord>();
  const submitting = useContext(FormPendingContext) && button.htmlType === 'submit';
  const busy = useRunning(() => lastRun) || submitting;
  const focused = useFocusReturn(busy || Boolean(disabled));
  const closedReason = useContext(ClosedReasonContext);

  const label = button['aria-label'] || childrenText(children) || button.title || '处理';
  const role = uiRole ?? button['data-ui-role'] ?? DEFAULT_ROLE;
  const click = (event: MouseEvent<HTMLElement>) => {
    // A double click on something else, in whose place this button has appeared meanwhile.
    if (event.detail > 1 && clicked !== control) return undefined;
    clicked = control;
    // A disabled button is inside a tooltip. So React creates a new element for it.
    focused.current = event.currentTarget === document.activeElement ? () => control.current : null;
    const key = actionButtonKey(event.currentTarget, label);
    const run = startAction(key, label, () => onClick?.(event));
    setLastRun(run);
    return run.settled.promise.catch(() => {});
  };

  const shown = (
    <Button
      ref={control}
      autoInsertSpace={false}
      {...button}
      icon={ariaHiddenIcon('icon' in button ? button.icon : ROLE_ICONS[role])}
      data-action-label={label}
      data-ui-role={role}
      data-page-primary={button['data-page-primary'] ?? (role === 'primary' ? 'true' : undefined)}
      disabled={busy || disabled}
      loading={loading || busy}
      aria-busy={Boolean(loading) || busy}
      onClick={click}
      onBlur={event => {
        focused.current = null;
        button.onBlur?.(event);
      }}
    >
      {busy ? (
        <>
          {children}
          <span aria-hidden="true"> · 处理中</span>
        </>
      ) : (
        children
      )}
    </Button>
  );

  if (!busy && !disabled) return shown;
  const reason = busy
    ? '正在处理，请稍候'
    : disabledReason || closedReason || '当前条件尚未满足，请先补齐所需内容';
  return (
    <Tooltip title={reason}>
      <span className={button.block ? 'action-reason action-reason-block' : 'action-reason'}>{shown}</span>
    </Tooltip>
  );
}
