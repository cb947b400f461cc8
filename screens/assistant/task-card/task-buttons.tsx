/*
 * Offers the buttons that the task's state allows, as listed in a shared table, and passes each
 * click to the handler from the card. While another action runs, all of them are disabled with the
 * same reason. Confirming is also held back while the plan has errors or its time has passed.
 */
import { type CommanderTask, TASK_ACTIONS } from '../../../contract/commander.ts';
import { ActionButton, RunButton, useFocusInPlace } from '../../kit/actions/index.ts';

interface Props {
  plan: CommanderTask;
  /** Another action runs. */
  closed: boolean;
  confirm(): Promise<unknown>;
  execute(): Promise<unknown>;
  control(action: 'pause' | 'resume' | 'stop'): Promise<unknown>;
  edit(): void;
}

/** What the seller can do with the task in its state. */
export function TaskButtons({ plan, closed, confirm, execute, control, edit }: Props) {
  const place = useFocusInPlace('commander-task');
  // An empty `run_at` means no set time and is never late. The present moment counts as late
  // already.
  const isLate = plan.run_at !== '' && Date.parse(plan.run_at) <= Date.now();
  // A state without an entry gives an empty list, and so no buttons at all.
  const actions = TASK_ACTIONS[plan.state] ?? [];
  const may = (action: (typeof actions)[number]) => actions.includes(action);
  const shared = { disabled: closed, disabledReason: '正在处理，请稍候' };
  // Spread after `shared` below, so its reason replaces the general one. Lateness is named first,
  // even if the plan has errors too. It doesn't hold back `execute`, whose text only changes from
  // 按时执行 to 执行任务.
  const isWrong = isLate || !plan.validation.ok;
  return (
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
  );
}
