import { Form } from 'antd';
import type { ComponentProps } from 'react';
import { getActionRecord, runTrackedAction, useRunning } from './action-records.ts';
import { FormPendingContext } from './button.tsx';
import { useFocusReturn } from './focus-return.ts';

export interface ActionFormProps<Values> extends Omit<ComponentProps<typeof Form<Values>>, 'onFinish'> {
  /** A returned promise keeps the form disabled until it settles. */
  onFinish?: (values: Values) => unknown;
}

// biome-ignore lint/suspicious/noExplicitAny: antd's forms don't know the type of their values unless they are told.
function TrackedForm<Values = any>({ onFinish, disabled, ...form }: ActionFormProps<Values>) {
  const key = `form|${form.name || form.id || 'form'}`;
  const running = useRunning(() => getActionRecord(key));
  const focused = useFocusReturn(running);
  const submit = (values: Values) => {
    const field = document.activeElement as HTMLElement | null;
    focused.current = () => field;
    runTrackedAction(key, '保存', () => onFinish?.(values)).catch(() => {});
  };
  return (
    <FormPendingContext value={running}>
      <Form<Values> {...form} disabled={disabled || running} onFinish={submit} />
    </FormPendingContext>
  );
}

/** A form whose submit runs as a tracked action. */
export const ActionForm = Object.assign(TrackedForm, {
  useForm: Form.useForm,
  useFormInstance: Form.useFormInstance,
  useWatch: Form.useWatch,
  Item: Form.Item,
  List: Form.List,
  ErrorList: Form.ErrorList,
  Provider: Form.Provider,
});
