/*
 * Lets the seller change the title, the time and the step parameters of a task in a copy, and
 * hands the whole copy over when they save. Every input goes through one function that updates a
 * ref and the rendered state together. The parent does the saving and passes the reason of a
 * failure back in, so the dialog stays open with what was entered until a save has worked. The
 * task in the props can be replaced meanwhile; the copy doesn't follow it.
 */
import { Alert } from 'antd';
import dayjs from 'dayjs';
import { useId, useRef, useState } from 'react';
import type { CommanderTask, CommanderTaskChange } from '../../../contract/commander.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { DateField } from '../../kit/date-field.tsx';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { agentStepTitle } from './labels.ts';
import { AgentParamsView, TextField } from './params-view.tsx';

const WOULD_REPLACE = '任务刚才有改动。再次保存，会以这里的内容为准。';

interface Props {
  /**
   * The newest task the parent has. It can be of a later revision than the one that editing began
   * with.
   */
  plan: CommanderTask;
  /** Why the last attempt to save has failed; empty when it hasn't. */
  failure: string;
  /** It has failed because the task has changed since it was opened here. */
  isOutdated: boolean;
  /** Answers whether the change was saved. */
  save(change: CommanderTaskChange): Promise<boolean>;
  close(): void;
}

/** The seller changes a copy of the task. It stays as entered until it is saved. */
export function EditDialog({ plan, failure, isOutdated, save, close }: Props) {
  useFocusAfter();
  const ids = { title: useId(), time: useId() };
  // Never set again: it keeps the id, revision and digest that the copy was made from, so that a
  // change made elsewhere can be noticed.
  const [opened] = useState(plan);
  const [edited, show] = useState(plan);
  // The text that is still being typed comes with the click that saves.
  const newest = useRef(edited);
  const [saving, setSaving] = useState(false);

  function change(parts: Partial<CommanderTask>) {
    // The ref comes first. Two changes before the next render build on each other this way; built
    // on `edited`, the second would drop the first.
    newest.current = { ...newest.current, ...parts };
    show(newest.current);
  }

  function changeStep(id: string, args: unknown) {
    // Starts from the ref, as `change` does, and replaces only the step with this id. The order
    // and the other steps stay.
    const steps = newest.current.steps.map(step =>
      step.id === id ? { ...step, args: args as typeof step.args } : step,
    );
    change({ steps });
  }

  async function submit() {
    // Opened at revision 1 while the task has moved to 2: the first save sends 1 and can be
    // refused as outdated. With `isOutdated` set, the next one sends 2 from `plan`, with the
    // seller's text unchanged.
    const { title, run_at, questions, steps } = newest.current;
    // Once the seller knows that the task has changed meanwhile, their own version takes its place.
    const { id, revision, digest } = isOutdated ? plan : opened;
    setSaving(true);
    // Steps go out with what defines them only. Their state, result and messages belong to a run
    // and are left out.
    const isSaved = await save({
      id,
      revision,
      digest,
      title,
      run_at,
      questions,
      steps: steps.map(({ id, action, args, purpose }) => ({ id, action, args, purpose })),
    });
    setSaving(false);
    if (isSaved) close();
  }

  return (
    <ActionModal
      open
      width={900}
      title="修改计划"
      okText="保存并重新校验"
      mask={{ closable: false }}
      onOk={submit}
      onCancel={close}
    >
      <div className="task-editor">
        <div className="task-editor-fields">
          <label htmlFor={ids.title}>任务名称</label>
          <TextField
            id={ids.title}
            label="任务名称"
            value={edited.title}
            disabled={saving}
            change={title => change({ title: String(title) })}
          />
          <label htmlFor={ids.time}>执行时间</label>
          <div className="controls">
            <DateField
              id={ids.time}
              label="执行时间"
              withTime
              disabled={saving}
              earliest={dayjs().format('YYYY-MM-DD')}
              value={edited.run_at}
              change={run_at => change({ run_at: futureTime(run_at) })}
            />
            <span className="hint">不填写时，点击执行后开始</span>
          </div>
        </div>
        {edited.steps.map((step, index) => (
          <section key={step.id}>
            <h3>
              {index + 1}. {agentStepTitle(step)}
            </h3>
            {Object.keys(step.args).length > 0 ? (
              <AgentParamsView
                value={step.args}
                disabled={saving}
                onChange={args => changeStep(step.id, args)}
              />
            ) : (
              <p className="hint">这一步没有要填写的内容。</p>
            )}
          </section>
        ))}
        <p className="hint">保存后，需要重新确认才能执行。</p>
        {failure &&
          (leavesDoubt(failure) ? (
            <FailureAlert failure={failure} />
          ) : (
            <Alert
              type="error"
              showIcon
              title="没有保存"
              description={isOutdated ? WOULD_REPLACE : failure}
            />
          ))}
      </div>
    </ActionModal>
  );
}

function futureTime(time: string): string {
  // An empty time is valid and means that the task starts on a click. A past or present one throws
  // before `change` is called, so the copy keeps its former time.
  if (time && new Date(time) <= new Date()) throw new Error('请选择将来的时间');
  return time;
}
