import { Alert, Collapse } from 'antd';
import { useEffect, useReducer, useState } from 'react';
import { type CommanderStep, type CommanderTask, TASK_ACTIONS } from '../../../contract/commander.ts';
import { leavesDoubt, REVISION_CONFLICT } from '../../../contract/phrases.ts';
import { ActionButton, RunButton, useFocusInPlace } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { localizePayload, maskPayload } from '../../kit/payload-text.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { failureText } from '../../kit/ui-report.ts';
import { EditDialog } from './edit-dialog.tsx';
import { agentPlanStateLabel, agentStepTitle } from './labels.ts';
import { AgentParamsView } from './params-view.tsx';
import './task-card.css';

export { agentPlanStateLabel, agentPlanStateLabels, agentStepTitle } from './labels.ts';
export { AgentParamsView } from './params-view.tsx';

interface Props {
  plan?: CommanderTask;
  /** Reads the list of tasks again. */
  onRefresh(): Promise<unknown>;
  busy?: boolean;
}

/** A task with its steps, and what the seller can do with it. */
export function AgentPlanCard({ plan, ...card }: Props) {
  if (!plan) return <p className="hint">请选择一个任务。</p>;
  return <OpenTask key={plan.id} plan={plan} {...card} />;
}

const NO_ANSWER = { unanswered: '软件没有回应，结果未知。请先核对任务的状态，再决定是否重试。' };
const HAS_CHANGED = '任务刚才有改动。请核对最新内容，再操作一次。';
const WOULD_REPLACE = '任务刚才有改动。再次保存，会以这里的内容为准。';

function OpenTask({ plan, onRefresh, busy = false }: Props & { plan: CommanderTask }) {
  const [sending, setSending] = useState(false);
  const [failure, setFailure] = useState('');
  const [editing, setEditing] = useState(false);
  const { title, state, run_at, validation, steps } = plan;
  const shown = { id: plan.id, revision: plan.revision, digest: plan.digest };

  /** Answers whether the action has worked. */
  async function act(send: () => Promise<unknown>): Promise<boolean> {
    setSending(true);
    setFailure('');
    const refusal = await send().then(
      () => '',
      (reason: unknown) => refusalText(reason),
    );
    // The list is also read by itself. When this read fails, the action has worked all the same.
    await onRefresh().catch(() => {});
    setFailure(refusal);
    setSending(false);
    return refusal === '';
  }

  const control = (action: 'pause' | 'resume' | 'stop') =>
    act(() => invokeInBackground('commander.control', { ...shown, action }, NO_ANSWER));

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
      <TaskButtons
        plan={plan}
        failure={editing ? '' : failure}
        closed={busy || sending}
        confirm={() => act(() => invokeInBackground('commander.confirm', shown, NO_ANSWER))}
        execute={() => act(() => invokeInBackground('commander.execute', shown, NO_ANSWER))}
        control={control}
        edit={() => {
          setFailure('');
          setEditing(true);
        }}
      />
      {editing && (
        <EditDialog
          plan={plan}
          failure={failure === HAS_CHANGED ? WOULD_REPLACE : failure}
          save={change => act(() => invokeInBackground('commander.revise', change, NO_ANSWER))}
          close={() => setEditing(false)}
        />
      )}
    </div>
  );
}

function refusalText(reason: unknown): string {
  return failureText(reason).includes(REVISION_CONFLICT) ? HAS_CHANGED : userErrorText(reason);
}

function Steps({ steps }: { steps: readonly CommanderStep[] }) {
  const next = steps.find(({ state }) => state !== 'completed');
  /** What the seller has opened. Until then, the step that comes next is open. */
  const [opened, open] = useState<string[] | null>(null);
  return (
    <Collapse
      size="small"
      activeKey={opened ?? (next ? [next.id] : [])}
      onChange={open}
      items={steps.map((step, index) => ({
        key: step.id,
        label: (
          <>
            {index + 1}. {agentStepTitle(step)} <StatusTag>{agentPlanStateLabel(step.state)}</StatusTag>
          </>
        ),
        children: <StepDetails step={step} />,
      }))}
    />
  );
}

function StepDetails({
  step: { explanation, args, error, message, result, observed },
}: {
  step: CommanderStep;
}) {
  const outcome = result ?? observed;
  return (
    <div className="task-step">
      {explanation && <p>{explanation}</p>}
      <AgentParamsView value={args} />
      {error && <Alert type="error" showIcon title={userErrorText(error)} />}
      {message && <p>{message}</p>}
      {outcome !== null && outcome !== undefined && (
        <details>
          <summary>查看原始信息</summary>
          <pre>{JSON.stringify(localizePayload(maskPayload(outcome)), null, 2)}</pre>
        </details>
      )}
    </div>
  );
}

interface ButtonsProps {
  plan: CommanderTask;
  /** Why the last action has failed. */
  failure: string;
  closed: boolean;
  confirm(): Promise<unknown>;
  execute(): Promise<unknown>;
  control(action: 'pause' | 'resume' | 'stop'): Promise<unknown>;
  edit(): void;
}

function TaskButtons({ plan, failure, closed, confirm, execute, control, edit }: ButtonsProps) {
  const place = useFocusInPlace('commander-task');
  const isLate = useIsPast(plan.run_at);
  const actions = TASK_ACTIONS[plan.state] ?? [];
  const may = (action: (typeof actions)[number]) => actions.includes(action);
  if (actions.length === 0 && !failure) return null;
  const shared = { disabled: closed, disabledReason: '正在处理，请稍候' };
  const isWrong = isLate || !plan.validation.ok;
  return (
    <div className="task-card-foot">
      <div ref={place} className="controls">
        {may('confirm') && (
          <RunButton
            uiRole="primary"
            {...shared}
            {...(isWrong && {
              disabled: true,
              disabledReason: isLate ? '执行时间已过，请先修改计划' : '请先修改计划中的问题',
            })}
            run={confirm}
          >
            确认任务
          </RunButton>
        )}
        {may('execute') && (
          <RunButton uiRole="primary" {...shared} run={execute}>
            {plan.run_at && !isLate ? '按时执行' : '执行任务'}
          </RunButton>
        )}
        {may('resume') && (
          <RunButton uiRole="primary" {...shared} run={() => control('resume')}>
            继续执行
          </RunButton>
        )}
        {may('revise') && (
          <ActionButton {...shared} onClick={edit}>
            修改计划
          </ActionButton>
        )}
        {may('pause') && (
          <RunButton {...shared} run={() => control('pause')}>
            暂停
          </RunButton>
        )}
        {may('stop') && (
          <div className="controls-end">
            <RunButton uiRole="delete" icon={null} {...shared} run={() => control('stop')}>
              停止任务
            </RunButton>
          </div>
        )}
      </div>
      {failure && (
        <Alert
          type={failure === HAS_CHANGED || leavesDoubt(failure) ? 'warning' : 'error'}
          showIcon
          title={failure}
        />
      )}
    </div>
  );
}

/** Browsers can't wait longer. */
const LONGEST_WAIT_MS = 2 ** 31 - 1;

/** Whether a time has come. The component is drawn again at that moment. */
function useIsPast(time: string): boolean {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const isPast = time !== '' && Date.parse(time) <= Date.now();
  useEffect(() => {
    if (time === '' || isPast) return;
    const timer = setTimeout(draw, Math.min(Date.parse(time) - Date.now(), LONGEST_WAIT_MS));
    return () => clearTimeout(timer);
  });
  return isPast;
}
