import { randomUUID } from 'node:crypto';
import {
  type CommanderStep,
  type CommanderTask,
  type CommanderTaskAction,
  type CommanderTaskChange,
  type CommanderTaskControl,
  type CommanderTaskState,
  type DesktopActionMessage,
  type DesktopResult,
  isDesktopAction,
  type ShownCommanderTask,
  TASK_ACTIONS,
  type TaskProposal,
} from '../contract/commander.ts';
import { requiredText, text } from '../contract/payload.ts';
import { isSameVersion } from '../contract/updates.ts';
import { canonicalDigest } from '../platform/digest.ts';
import { now } from './clock.ts';
import type { Kind, Records } from './database.ts';
import { notFound, refuse, revisionConflict, unknownCommand } from './refusal.ts';
import { SAMPLE_TASK } from './sample-commander-task.ts';
import { startDueWork } from './scheduled-starts.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const commanderCommands = {
  'commander.list': (_, { records }) => records.readAll(TASKS).toReversed(),
  'commander.get': (request, { records }) => findTask(requiredText(request, 'id'), records),
  'commander.confirm': confirmTask,
  'commander.execute': (shown, sidecar) => start(taskFor('execute', shown, sidecar), sidecar),
  'commander.control': controlTask,
  'commander.revise': reviseTask,
  'commander.desktop_result': acceptResult,
  'commander.install_reconcile': checkInstallations,
} satisfies Answers;

/** The stored name is older than the name in the code. Sellers' databases have it, so it stays. */
const TASKS: Kind<CommanderTask> = { name: 'operation_plans' };

/** Whether the example was shown. The seller may have deleted it. */
const EXAMPLES: Kind<true> = { name: 'commander_example' };

/** Steps that were sent to the desktop and have no answer yet. At most one for each task, stored by the task's id. */
const SENT_STEPS: Kind<DesktopActionMessage> = { name: 'desktop_steps' };

/** What the seller reads below the steps of a task in each state. */
const MESSAGES: Readonly<Record<CommanderTaskState, string>> = {
  draft: '请核对步骤，确认后才能执行。',
  confirmed: '计划已确认，还没有开始执行。',
  scheduled: '到时间后自动执行，请保持软件打开。',
  running: '正在逐步执行。',
  paused: '已暂停，继续后从下一步开始。',
  stopping: '这一步做完就停止。不想等，再点一次“停止任务”。',
  updating: '正在安装更新，软件重新打开后核对结果。',
  completed: '全部步骤已完成。',
  failed: '有一步没有完成。可以从这一步继续，或停止后修改计划。',
  uncertain: '执行曾中断，有一步结果未知。请先核对，再停止并修改计划。',
  missed: '到时间时软件没有运行，请修改执行时间。',
  cancelled: '已取消，修改计划后可以重新执行。',
};

/** Ends the steps that were still open when the program ended, and starts planned tasks at their time. */
export function prepareCommander(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    if (!records.read(EXAMPLES, 'shown')) {
      if (records.readAll(TASKS).length === 0) proposeTask(SAMPLE_TASK, sidecar);
      records.write(EXAMPLES, 'shown', true);
    }
    for (const { task_id } of records.readAll(SENT_STEPS)) {
      const task = findTask(task_id, records);
      if (task.state === 'updating') continue;
      records.remove(SENT_STEPS, task.id);
      saveAs('uncertain', changeStep(task, { state: 'uncertain' }), records);
    }
  });
  startDueWork(
    {
      waiting: records => records.readAll(TASKS).filter(({ state }) => state === 'scheduled'),
      start: run,
      miss: (task, { records }) => saveAs('missed', task, records),
    },
    sidecar,
  );
}

export function proposeTask(proposal: TaskProposal, sidecar: Sidecar): CommanderTask {
  return propose({ ...proposal, id: sidecar.records.nextId('p'), revision: 1 }, sidecar);
}

export function readTasks(records: Records): readonly CommanderTask[] {
  return records.readAll(TASKS);
}

export function isTaskRunning({ state }: CommanderTask): boolean {
  return state === 'running' || state === 'stopping' || state === 'updating';
}

/** No step follows the one that runs. */
export function stopTask(task: CommanderTask, records: Records): CommanderTask {
  return saveAs(records.read(SENT_STEPS, task.id) ? 'stopping' : 'cancelled', task, records);
}

/** The answer to a step that was sent finds nothing more. */
export function removeTask(records: Records, id: string): void {
  records.remove(SENT_STEPS, id);
  records.remove(TASKS, id);
}

function confirmTask(shown: ShownCommanderTask, sidecar: Sidecar): CommanderTask {
  const task = taskFor('confirm', shown, sidecar);
  // The task's time may have passed since it was written.
  const errors = errorsIn(task, sidecar);
  if (errors.length > 0) throw refuse(errors.join('；'), 'invalid_plan');
  return saveAs('confirmed', task, sidecar.records);
}

function controlTask(request: CommanderTaskControl, sidecar: Sidecar): CommanderTask {
  const { records } = sidecar;
  switch (request.action) {
    case 'pause':
      return saveAs('paused', taskFor('pause', request, sidecar), records);
    case 'resume':
      return start(taskFor('resume', request, sidecar), sidecar);
    case 'stop': {
      const task = taskFor('stop', request, sidecar);
      if (task.state !== 'stopping') return stopTask(task, records);
      // The seller stops a second time: the step's answer may never come.
      records.remove(SENT_STEPS, task.id);
      return saveAs('cancelled', changeStep(task, { state: 'uncertain' }), records);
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

/** Takes the desktop's answer to a step. It isn't accepted when the program was restarted since the step was sent. */
function acceptResult(answer: DesktopResult, sidecar: Sidecar): { accepted: boolean } {
  const { records } = sidecar;
  const message = records.readAll(SENT_STEPS).find(({ token }) => token === answer.token);
  if (!message) return { accepted: false };
  const task = findTask(message.task_id, records);

  if ('error' in answer) {
    records.remove(SENT_STEPS, task.id);
    const failed = changeStep(task, { state: 'failed', error: answer.error });
    saveAs(task.state === 'stopping' ? 'cancelled' : 'failed', failed, records);
  } else if (message.action === 'updates.install') {
    // The desktop installs only when the task is then `updating`. Otherwise it reports a failure.
    const requested = changeStep(task, { state: 'updating', result: answer.result });
    if (task.state === 'running') saveAs('updating', requested, records);
  } else {
    records.remove(SENT_STEPS, task.id);
    const done = changeStep(task, { state: 'completed', result: answer.result ?? null });
    if (task.state === 'stopping') saveAs('cancelled', done, records);
    else if (task.state === 'paused' && openStep(done)) saveAs('paused', done, records);
    else run(done, sidecar);
  }
  return { accepted: true };
}

/** Compares the running version with the updates that tasks have started. */
function checkInstallations(request: { version: string }, { records }: Sidecar): void {
  const version = requiredText(request, 'version');
  for (const task of records.readAll(TASKS).filter(({ state }) => state === 'updating')) {
    const wanted = openStep(task)?.result as { version: string };
    records.remove(SENT_STEPS, task.id);
    if (isSameVersion(wanted.version, version)) {
      saveAs('completed', changeStep(task, { state: 'completed' }), records);
    } else {
      const error = `更新没有装上，当前版本是 ${version}`;
      saveAs('failed', changeStep(task, { state: 'failed', error }), records);
    }
  }
}

function findTask(id: string, records: Records): CommanderTask {
  const task = records.read(TASKS, id);
  if (!task) throw notFound();
  return task;
}

/** The task that the seller saw. Refuses when it has changed since, or when its state doesn't allow the action. */
function taskFor(
  action: CommanderTaskAction,
  shown: ShownCommanderTask,
  { records }: Sidecar,
): CommanderTask {
  const task = findTask(requiredText(shown, 'id'), records);
  if (shown.revision !== task.revision || shown.digest !== task.digest) throw revisionConflict();
  if (!TASK_ACTIONS[task.state].includes(action))
    throw refuse('任务的状态刚才有变化，请核对后再操作', 'state_conflict');
  return task;
}

/** Saves a new version of a task, which the seller has to confirm. */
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
  const errors = errorsIn(task, sidecar);
  const validation = { ok: errors.length === 0, errors };
  return saveAs('draft', { ...task, digest, validation }, sidecar.records);
}

function errorsIn(
  { title, run_at, steps }: Pick<CommanderTask, 'title' | 'run_at' | 'steps'>,
  sidecar: Sidecar,
): string[] {
  const errors: string[] = [];
  if (!title) errors.push('请填写任务名称');
  if (run_at && !(new Date(run_at) > now(sidecar))) errors.push('请选择将来的时间');
  if (steps.length === 0) errors.push('任务没有步骤');
  steps.forEach(({ action }, index) => {
    if (!isDesktopAction(action)) errors.push(`第 ${index + 1} 步的操作不受支持：${action}`);
    // The program ends to install the update, so no step can follow.
    if (action === 'updates.install' && index < steps.length - 1) errors.push('安装更新只能放在最后一步');
  });
  return errors;
}

/** Runs a task now, or at its time when that is in the future. */
function start(task: CommanderTask, sidecar: Sidecar): CommanderTask {
  if (task.run_at && new Date(task.run_at) > now(sidecar)) return saveAs('scheduled', task, sidecar.records);
  return run(task, sidecar);
}

/** Continues with the first open step. A step that was already sent is not sent again. */
function run(task: CommanderTask, sidecar: Sidecar): CommanderTask {
  const { records } = sidecar;
  const step = openStep(task);
  if (!step) return saveAs('completed', task, records);
  if (!records.read(SENT_STEPS, task.id)) sendStep(task, step, sidecar);
  return saveAs('running', changeStep(task, { state: 'running', error: '' }), records);
}

function sendStep({ id }: CommanderTask, { action, args }: CommanderStep, { records, emit }: Sidecar): void {
  // Each attempt has its own token, so that the screens never carry out the same attempt twice.
  const token = randomUUID();
  const message: DesktopActionMessage = {
    type: 'commander.desktop_action',
    token,
    action,
    args,
    task_id: id,
  };
  records.write(SENT_STEPS, id, message);
  // Send it only after the current change is stored: the change may still fail.
  queueMicrotask(() => {
    if (records.read(SENT_STEPS, id)?.token === token) emit({ ...message });
  });
}

function saveAs(
  state: CommanderTaskState,
  task: Omit<CommanderTask, 'state' | 'message'>,
  records: Records,
): CommanderTask {
  const entered = { ...task, state, message: MESSAGES[state] };
  records.write(TASKS, task.id, entered);
  return entered;
}

/** The first step that isn't completed: it is running, or it is the next one. */
function openStep({ steps }: CommanderTask): CommanderStep | undefined {
  return steps.find(({ state }) => state !== 'completed');
}

function changeStep(task: CommanderTask, change: Partial<CommanderStep>): CommanderTask {
  const open = openStep(task);
  return { ...task, steps: task.steps.map(step => (step === open ? { ...step, ...change } : step)) };
}
