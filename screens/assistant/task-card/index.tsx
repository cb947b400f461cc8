/*
 * Shows one task and sends what the seller decides about it. Buttons and the edit dialog share one
 * routine that sends, reads the list again and only then shows a refusal, so that the message
 * stands beside the newest task. Commands from the buttons also count as done when the task's
 * state changes before their answer comes. While the task is at work, the card reads the list on
 * its own every second.
 */
import { Alert } from 'antd';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { CommanderTask } from '../../../contract/commander.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { startPolling } from '../../kit/polling.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { EditDialog } from './edit-dialog.tsx';
import { agentPlanStateLabel } from './labels.ts';
import { AgentParamsView } from './params-view.tsx';
import { Steps } from './steps.tsx';
import { TaskButtons } from './task-buttons.tsx';
import './task-card.css';

export { agentPlanStateLabel } from './labels.ts';

interface Props {
  plan: CommanderTask;
  /** Reads the list of tasks again. */
  onRefresh(): Promise<unknown>;
  busy?: boolean;
}

const AT_WORK_POLL_MS = 1000;

const NO_ANSWER = { unanswered: '软件没有回应，结果未知。请先核对任务的状态，再决定是否重试。' };
/**
 * Also serves as a mark: the card compares `failure` with this very text to choose the warning
 * style and to tell the dialog that its task is outdated.
 */
const HAS_CHANGED = '任务刚才有改动。请核对最新内容，再操作一次。';

/** A task with its steps, and what the seller can do with it. */
export function AgentPlanCard({ plan, onRefresh, busy = false }: Props) {
  const [sending, setSending] = useState(false);
  const [failure, setFailure] = useState('');
  const [editing, setEditing] = useState(false);
  const { title, state, run_at, validation, steps } = plan;
  // Names the exact version on the screen. The commands of the buttons carry it, so that a task
  // changed elsewhere can be told apart from the one the seller has seen.
  const shown = { id: plan.id, revision: plan.revision, digest: plan.digest };

  /** Answers whether the action has worked. */
  async function act(send: () => Promise<unknown>): Promise<boolean> {
    setSending(true);
    setFailure('');
    // A rejection becomes text here, so `act` doesn't reject when a command fails. An empty text
    // stands for success.
    const refusal = await send().then(
      () => '',
      (reason: unknown) => refusalText(reason),
    );
    // The list is also read by itself. When this read fails, the action has worked all the same.
    await onRefresh().catch(() => {});
    // Set after the read and not before: when the dialog learns that it is outdated, a read that
    // worked has already brought the revision that its next save must name.
    setFailure(refusal);
    setSending(false);
    return refusal === '';
  }

  const hasMoved = useRef(() => {});
  // The cleanup runs when `state` changes, and on unmount. If a click on a draft turns it to
  // `confirmed`, the cleanup of the `draft` render resolves the promise that `press` is waiting
  // for.
  useEffect(() => () => hasMoved.current(), [state]);

  /** The answer can be lost. Then the list tells that the task has moved on, and the seller can stop it. */
  function press(send: () => Promise<unknown>): Promise<boolean> {
    // Made anew for each press, as a promise resolves only once. A late resolve of a settled one
    // does nothing.
    const moved = Promise.withResolvers<void>();
    hasMoved.current = moved.resolve;
    return act(() => Promise.race([send(), moved.promise]));
  }

  const isAtWork = ['running', 'stopping'].includes(state);
  // Calls the newest `onRefresh` without being a dependency. Otherwise a parent that passes a new
  // function on each render would restart the polling each time.
  const refresh = useEffectEvent(onRefresh);
  // Steps often take less than the time between two reads of the list.
  useEffect(
    () => (isAtWork ? startPolling({ everyMs: () => AT_WORK_POLL_MS, read: () => refresh() }) : undefined),
    [isAtWork],
  );

  const control = (action: 'pause' | 'resume' | 'stop') =>
    press(() => invokeInBackground('commander.control', { ...shown, action }, NO_ANSWER));

  return (
    <div className="task-card">
      <div className="controls">
        <h3>{title}</h3>
        <StatusTag>{agentPlanStateLabel(state)}</StatusTag>
        <span className="hint">第 {plan.revision} 版</span>
      </div>
      <p>{plan.summary}</p>
      <p>执行时间：{run_at.replace('T', ' ') || '点击执行后开始'}</p>
      {!validation.ok && state !== 'completed' && state !== 'cancelled' && (
        <Alert
          type="warning"
          showIcon
          title="计划还不能执行"
          description={validation.errors.map(userErrorText).join('；')}
        />
      )}
      {Object.entries(plan.context.groups).map(([id, { title, operations }]) => (
        <section key={id} className="task-card-group">
          <h3>操作内容 · {title}</h3>
          <AgentParamsView
            value={operations.map(({ action, before, payload }) => ({ action, before, payload }))}
          />
        </section>
      ))}
      <Steps steps={steps} />
      <p className="hint">{plan.message}</p>
      <div className="task-card-foot">
        <TaskButtons
          plan={plan}
          closed={busy || sending}
          confirm={() => press(() => invokeInBackground('commander.confirm', shown, NO_ANSWER))}
          execute={() => press(() => invokeInBackground('commander.execute', shown, NO_ANSWER))}
          control={control}
          edit={() => {
            // A refusal left from a button would otherwise appear in the dialog as a failed save.
            setFailure('');
            setEditing(true);
          }}
        />
        {!editing && <FailureAlert failure={failure} {...(failure === HAS_CHANGED && { type: 'warning' })} />}
      </div>
      {editing && (
        <EditDialog
          plan={plan}
          failure={failure}
          isOutdated={failure === HAS_CHANGED}
          save={change => act(() => invokeInBackground('commander.revise', change, SAVE_LIMIT))}
          close={() => setEditing(false)}
        />
      )}
    </div>
  );
}

function refusalText(reason: unknown): string {
  // The conflict is known by its message text, which may stand inside a longer one.
  return failureText(reason).includes(REVISION_CONFLICT) ? HAS_CHANGED : userErrorText(reason);
}
