import { randomUUID } from 'node:crypto';
import {
  type CommanderStep,
  type CommanderTask,
  type CommanderTaskChange,
  type CommanderTaskControl,
  type CommanderTaskState,
  type DesktopActionMessage,
  type DesktopResult,
  isDesktopAction,
  type ShownCommanderTask,
} from '../contract/commander.ts';
import { requiredText, text } from '../contract/payload.ts';
import { isSameVersion } from '../contract/updates.ts';
import { canonicalDigest } from '../platform/digest.ts';
import { now } from './clock.ts';
import type { Kind, Records } from './records.ts';
import { notFound, Refusal, revisionConflict, unknownCommand } from './refusal.ts';
import { SAMPLE_TASK } from './sample-commander-task.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { keepTimetable } from './timetable.ts';

export const commanderCommands = {
  'commander.list': (_, { records }) => records.readAll(TASKS).toReversed(),
  'commander.get': (request, { records }) => findTask(requiredText(request, 'id'), records),
  'commander.confirm': confirmTask,
  'commander.execute': (shown, sidecar) => start(taskFor('execute', shown, sidecar), sidecar),
  'commander.control': controlTask,
  'commander.revise': reviseTask,
  'commander.desktop_result': settleStep,
  'commander.install_reconcile': settleInstallations,
} satisfies Answers;

/** The databases of all sellers know them by this name. */
const TASKS: Kind<CommanderTask> = { name: 'operation_plans' };

/** The step of a task that the desktop has been asked for and not yet answered, below the task's id. */
const UNDER_WAY: Kind<DesktopActionMessage> = { name: 'desktop_steps' };

type Move = 'confirm' | 'execute' | 'revise' | 'pause' | 'resume' | 'stop';

/** What the seller may do with a task in each state, and what it then says below its steps. */
const STATES: Record<CommanderTaskState, { accepts: Move[]; message: string }> = {
  draft: { accepts: ['confirm', 'revise', 'stop'], message: '请核对步骤，确认后才能执行。' },
  confirmed: { accepts: ['execute', 'revise', 'stop'], message: '计划已确认，可以执行。' },
  scheduled: { accepts: ['pause', 'stop'], message: '到时间后自动执行，请保持软件打开。' },
  running: { accepts: ['pause', 'stop'], message: '正在逐步执行。' },
  paused: { accepts: ['resume', 'stop'], message: '已暂停，继续后从下一步开始。' },
  stopping: { accepts: ['stop'], message: '当前这一步结束后停止。再次停止则不再等待。' },
  updating: { accepts: [], message: '正在安装更新，软件重新打开后核对结果。' },
  completed: { accepts: [], message: '全部步骤已完成。' },
  failed: { accepts: ['resume', 'stop'], message: '有一步没有完成，继续后从这一步重试。' },
  uncertain: { accepts: ['stop'], message: '执行曾中断，有一步结果未知。请先核对，再停止并修改计划。' },
  missed: { accepts: ['revise', 'stop'], message: '到时间时软件没有运行，请修改执行时间。' },
  cancelled: { accepts: ['revise'], message: '已取消，修改计划后可以重新执行。' },
};

/** Puts in order what the last run of the program left open, and watches over the tasks that have a time. */
export function beginCommander(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    if (records.readAll(TASKS).length === 0)
      propose({ ...SAMPLE_TASK, id: records.nextId('p'), revision: 1 }, sidecar);
    for (const { task_id } of records.readAll(UNDER_WAY)) {
      const task = findTask(task_id, records);
      if (task.state === 'updating') continue;
      records.remove(UNDER_WAY, task.id);
      enter('uncertain', changeStep(task, { state: 'uncertain' }), records);
    }
  });
  keepTimetable(
    {
      waiting: records => records.readAll(TASKS).filter(({ state }) => state === 'scheduled'),
      start: run,
      miss: (task, { records }) => enter('missed', task, records),
    },
    sidecar,
  );
}

function confirmTask(shown: ShownCommanderTask, sidecar: Sidecar): CommanderTask {
  const task = taskFor('confirm', shown, sidecar);
  // Its time may have passed since it was written.
  const errors = faults(task, sidecar);
  if (errors.length > 0) throw new Refusal(errors.join('；'), 'invalid_plan');
  return enter('confirmed', task, sidecar.records);
}

function controlTask(request: CommanderTaskControl, sidecar: Sidecar): CommanderTask {
  const { records } = sidecar;
  switch (request.action) {
    case 'pause':
      return enter('paused', taskFor('pause', request, sidecar), records);
    case 'resume':
      return start(taskFor('resume', request, sidecar), sidecar);
    case 'stop': {
      const task = taskFor('stop', request, sidecar);
      if (!records.read(UNDER_WAY, task.id)) return enter('cancelled', task, records);
      if (task.state !== 'stopping') return enter('stopping', task, records);
      // Asked a second time: the step's answer may never come.
      records.remove(UNDER_WAY, task.id);
      return enter('cancelled', changeStep(task, { state: 'uncertain' }), records);
    }
    default:
      throw unknownCommand('commander.control');
  }
}

function reviseTask(change: CommanderTaskChange, sidecar: Sidecar): CommanderTask {
  const task = taskFor('revise', change, sidecar);
  const steps = change.steps.map(({ id, action, args, purpose }) => {
    const step = task.steps.find(step => step.id === id);
    if (!step) throw notFound();
    return { ...step, action, args, purpose, state: 'pending', error: '', result: null };
  });
  const { questions } = change;
  const title = text(change, 'title').trim();
  const run_at = text(change, 'run_at');
  return propose({ ...task, title, run_at, questions, steps, revision: task.revision + 1 }, sidecar);
}

/** Takes the desktop's answer. Nobody waits for it any more when the program ended in the meantime. */
function settleStep(answer: DesktopResult, sidecar: Sidecar): { accepted: boolean } {
  const { records } = sidecar;
  const message = records.readAll(UNDER_WAY).find(({ token }) => token === answer.token);
  if (!message) return { accepted: false };
  const task = findTask(message.task_id, records);

  if ('error' in answer) {
    records.remove(UNDER_WAY, task.id);
    const failed = changeStep(task, { state: 'failed', error: answer.error });
    enter(task.state === 'stopping' ? 'cancelled' : 'failed', failed, records);
  } else if (message.action === 'updates.install') {
    // The desktop installs only what has come to `updating`, and else reports a failure of its own.
    const requested = changeStep(task, { state: 'updating', result: answer.result });
    if (task.state === 'running') enter('updating', requested, records);
  } else {
    records.remove(UNDER_WAY, task.id);
    const done = changeStep(task, { state: 'completed', result: answer.result ?? null });
    if (task.state === 'stopping') enter('cancelled', done, records);
    else if (task.state === 'paused' && openStep(done)) enter('paused', done, records);
    else run(done, sidecar);
  }
  return { accepted: true };
}

/** Judges by the version that runs now whether the updates that tasks asked for were installed. */
function settleInstallations(request: { version: string }, { records }: Sidecar): void {
  const version = requiredText(request, 'version');
  for (const task of records.readAll(TASKS).filter(({ state }) => state === 'updating')) {
    const wanted = openStep(task)?.result as { version: string };
    records.remove(UNDER_WAY, task.id);
    if (isSameVersion(wanted.version, version)) {
      enter('completed', changeStep(task, { state: 'completed' }), records);
    } else {
      const error = `更新没有装上，当前版本是 ${version}`;
      enter('failed', changeStep(task, { state: 'failed', error }), records);
    }
  }
}

function findTask(id: string, records: Records): CommanderTask {
  const task = records.read(TASKS, id);
  if (!task) throw notFound();
  return task;
}

/** The task that the seller saw, if it is still the same and accepts what is asked. */
function taskFor(move: Move, shown: ShownCommanderTask, { records }: Sidecar): CommanderTask {
  const task = findTask(requiredText(shown, 'id'), records);
  if (shown.revision !== task.revision || shown.digest !== task.digest) throw revisionConflict();
  if (!STATES[task.state].accepts.includes(move))
    throw new Refusal('任务状态已变化，请刷新后重试', 'state_conflict');
  return task;
}

/** Puts a task before the seller, to be confirmed as it stands. */
function propose(
  task: Omit<CommanderTask, 'digest' | 'state' | 'validation' | 'message'>,
  sidecar: Sidecar,
): CommanderTask {
  const { title, run_at } = task;
  const steps = task.steps.map(({ id, action, title, purpose, args }) => ({
    id,
    action,
    title,
    purpose,
    args,
  }));
  const digest = canonicalDigest({ title, run_at, steps });
  const errors = faults(task, sidecar);
  const validation = { ok: errors.length === 0, errors };
  return enter('draft', { ...task, digest, validation }, sidecar.records);
}

function faults(
  { title, run_at, steps }: Pick<CommanderTask, 'title' | 'run_at' | 'steps'>,
  sidecar: Sidecar,
): string[] {
  const errors: string[] = [];
  if (!title) errors.push('请填写任务名称');
  if (run_at && !(new Date(run_at) > now(sidecar))) errors.push('请选择将来的时间');
  if (steps.length === 0) errors.push('任务没有步骤');
  steps.forEach(({ action }, index) => {
    if (!isDesktopAction(action)) errors.push(`第 ${index + 1} 步的操作不受支持：${action}`);
    // The program ends to install: nothing could follow.
    if (action === 'updates.install' && index < steps.length - 1) errors.push('安装更新只能放在最后一步');
  });
  return errors;
}

/** Runs a task, or leaves it to its time when that is still ahead. */
function start(task: CommanderTask, sidecar: Sidecar): CommanderTask {
  if (task.run_at && new Date(task.run_at) > now(sidecar)) return enter('scheduled', task, sidecar.records);
  return run(task, sidecar);
}

/** Goes on with the first step that is not done. One that is under way already is only waited for. */
function run(task: CommanderTask, sidecar: Sidecar): CommanderTask {
  const { records } = sidecar;
  const step = openStep(task);
  if (!step) return enter('completed', task, records);
  if (!records.read(UNDER_WAY, task.id)) askDesktop(task, step, sidecar);
  return enter('running', changeStep(task, { state: 'running', error: '' }), records);
}

function askDesktop(
  { id }: CommanderTask,
  { action, args }: CommanderStep,
  { records, emit }: Sidecar,
): void {
  // A token of its own for every attempt: the screens carry out none of them twice.
  const token = randomUUID();
  const message: DesktopActionMessage = {
    type: 'commander.desktop_action',
    token,
    action,
    args,
    task_id: id,
  };
  records.write(UNDER_WAY, id, message);
  // Not before it is on record: the change that this belongs to may still fail.
  queueMicrotask(() => {
    if (records.read(UNDER_WAY, id)?.token === token) emit({ ...message });
  });
}

function enter(
  state: CommanderTaskState,
  task: Omit<CommanderTask, 'state' | 'message'>,
  records: Records,
): CommanderTask {
  const entered = { ...task, state, message: STATES[state].message };
  records.write(TASKS, task.id, entered);
  return entered;
}

/** Steps are taken one after the other, so this one is under way or the next. */
function openStep({ steps }: CommanderTask): CommanderStep | undefined {
  return steps.find(({ state }) => state !== 'completed');
}

function changeStep(task: CommanderTask, change: Partial<CommanderStep>): CommanderTask {
  const open = openStep(task);
  return { ...task, steps: task.steps.map(step => (step === open ? { ...step, ...change } : step)) };
}
