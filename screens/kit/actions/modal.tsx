import { CheckOutlined, CloseOutlined } from '@ant-design/icons';
import { type ButtonProps, Modal, type ModalFuncProps, type ModalProps } from 'antd';
import type { MouseEvent } from 'react';
import { DIALOG, forgetTyping, isTypingTaken } from '../unsaved-texts.ts';
import { getActionRecord, runTrackedAction, useRunning } from './action-records.ts';
import { childrenText } from './children-text.ts';
import { ariaHiddenIcon, DEFAULT_ROLE, type UiRole } from './roles.tsx';

export interface ActionModalProps extends Omit<ModalProps, 'onOk'> {
  onOk?: (event: MouseEvent<HTMLButtonElement>) => unknown;
  /** Closing it doesn't cancel what was typed: `onCancel` says what becomes of it. */
  keepsTyping?: boolean;
}

export interface ActionDialogProps extends Omit<ModalFuncProps, 'onOk'> {
  /** The dialog stays open until a returned promise settles, and after a failure. */
  onOk?: () => unknown;
}

const CANCELS = '.ant-modal-close, .ant-modal-footer > .ant-btn:not(.ant-btn-primary)';

/**
 * Drops an unfinished text when the mouse is pressed. Otherwise its field would lose the focus, and ask the seller to
 * correct the text.
 */
function forgetWithPress({ target, currentTarget }: MouseEvent): void {
  if (target === currentTarget || (target as Element).closest(CANCELS)) forgetTyping(currentTarget);
}

function TrackedModal({
  onOk,
  okText = '确定',
  confirmLoading,
  okButtonProps,
  keepsTyping,
  ...modal
}: ActionModalProps) {
  const key = `modal|${childrenText(modal.title)}`;
  const running = useRunning(() => getActionRecord(key));
  const label = childrenText(okText);
  return (
    <Modal
      {...modal}
      okText={running ? `正在${label}…` : okText}
      confirmLoading={confirmLoading || running}
      okButtonProps={{
        ...dialogButton(okButtonProps, 'primary', <CheckOutlined />),
        disabled: okButtonProps?.disabled || running,
      }}
      cancelButtonProps={dialogButton(modal.cancelButtonProps, DEFAULT_ROLE, <CloseOutlined />)}
      wrapProps={keepsTyping ? undefined : { onMouseDownCapture: forgetWithPress }}
      onCancel={event => {
        // Escape cancels as well.
        if (!keepsTyping) forgetTyping(document.activeElement?.closest(DIALOG));
        modal.onCancel?.(event);
      }}
      onOk={
        onOk &&
        (event => {
          if (isTypingTaken()) runTrackedAction(key, label, () => onOk(event)).catch(() => {});
          else event.preventDefault();
        })
      }
    />
  );
}

type OpenDialog = typeof Modal.confirm;

/** One of antd's stand-alone dialogs, with its OK as a tracked action. */
function trackedDialog(open: OpenDialog) {
  return ({ onOk, ...dialog }: ActionDialogProps): ReturnType<OpenDialog> => {
    const key = `confirm|${childrenText(dialog.title)}`;
    const label = childrenText(dialog.okText) || '确认';
    // Without this, antd reports a failure of the action as an unhandled one.
    const silent = { isSilent: () => true };
    return open({
      // As wide as the other dialogs
      width: 520,
      ...dialog,
      ...silent,
      okButtonProps: dialogButton(dialog.okButtonProps, 'primary', <CheckOutlined />),
      cancelButtonProps: dialogButton(dialog.cancelButtonProps, 'normal', <CloseOutlined />),
      onOk: onOk && (() => runTrackedAction(key, label, onOk)),
    });
  };
}

function dialogButton(button: ButtonProps = {}, role: UiRole, icon: ButtonProps['icon']): ButtonProps {
  return { 'data-ui-role': role, ...button, icon: ariaHiddenIcon(button.icon ?? icon) };
}

/** A dialog whose OK runs as a tracked action. So do antd's stand-alone dialogs: `confirm`, `info` and so on. */
export const ActionModal = Object.assign(TrackedModal, {
  useModal: Modal.useModal,
  destroyAll: Modal.destroyAll,
  config: Modal.config,
  confirm: trackedDialog(Modal.confirm),
  info: trackedDialog(Modal.info),
  success: trackedDialog(Modal.success),
  error: trackedDialog(Modal.error),
  warning: trackedDialog(Modal.warning),
  warn: trackedDialog(Modal.warn),
});
