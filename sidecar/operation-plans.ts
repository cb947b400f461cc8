import { randomUUID } from 'node:crypto';
import {
  type DesktopActionMessage,
  type DesktopResult,
  isDesktopAction,
  type OperationPlan,
  type OperationPlanChange,
  type OperationPlanControl,
  type OperationPlanState,
  type OperationPlanVersion,
  type OperationStep,
} from '../contract/operation-plans.ts';
import { requiredText, text } from '../contract/payload.ts';
import { isSameVersion } from '../contract/updates.ts';
import { canonicalDigest } from '../platform/digest.ts';
import { now } from './clock.ts';
import type { Kind, Records } from './records.ts';
import { notFound, refuse, revisionConflict, unknownCommand } from './refusal.ts';
import { SAMPLE_PLAN } from './sample-operation-plan.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { runTimetable } from './timetable.ts';

export const operationPlanCommands = {
  'commander.list': (_, { records }) => records.readAll(PLANS).toReversed(),
  'commander.get': (request, { records }) => findPlan(requiredText(request, 'id'), records),
  'commander.confirm': confirmPlan,
  'commander.execute': (shown, sidecar) => start(planFor('execute', shown, sidecar), sidecar),
  'commander.control': controlPlan,
  'commander.revise': revisePlan,
  'commander.desktop_result': acceptResult,
  'commander.install_reconcile': checkInstallations,
} satisfies Answers;

const PLANS: Kind<OperationPlan> = { name: 'operation_plans' };

/** Steps that were sent to the desktop and have no answer yet. At most one for each plan, stored by the plan's id. */
const SENT_STEPS: Kind<DesktopActionMessage> = { name: 'desktop_steps' };

type PlanAction = 'confirm' | 'execute' | 'revise' | 'pause' | 'resume' | 'stop';

/** What the seller may do with a plan in each state, and the text below its steps. */
const STATES: Record<OperationPlanState, { accepts: PlanAction[]; message: string }> = {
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

/** Ends the steps that were still open when the program ended, and starts planned plans at their time. */
export function prepareOperationPlans(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    if (records.readAll(PLANS).length === 0)
      propose({ ...SAMPLE_PLAN, id: records.nextId('p'), revision: 1 }, sidecar);
    for (const { task_id } of records.readAll(SENT_STEPS)) {
      const plan = findPlan(task_id, records);
      if (plan.state === 'updating') continue;
      records.remove(SENT_STEPS, plan.id);
      saveAs('uncertain', changeStep(plan, { state: 'uncertain' }), records);
    }
  });
  runTimetable(
    {
      waiting: records => records.readAll(PLANS).filter(({ state }) => state === 'scheduled'),
      start: run,
      miss: (plan, { records }) => saveAs('missed', plan, records),
    },
    sidecar,
  );
}

function confirmPlan(shown: OperationPlanVersion, sidecar: Sidecar): OperationPlan {
  const plan = planFor('confirm', shown, sidecar);
  // The plan's time may have passed since it was written.
  const errors = errorsIn(plan, sidecar);
  if (errors.length > 0) throw refuse(errors.join('；'), 'invalid_plan');
  return saveAs('confirmed', plan, sidecar.records);
}

function controlPlan(request: OperationPlanControl, sidecar: Sidecar): OperationPlan {
  const { records } = sidecar;
  switch (request.action) {
    case 'pause':
      return saveAs('paused', planFor('pause', request, sidecar), records);
    case 'resume':
      return start(planFor('resume', request, sidecar), sidecar);
    case 'stop': {
      const plan = planFor('stop', request, sidecar);
      if (!records.read(SENT_STEPS, plan.id)) return saveAs('cancelled', plan, records);
      if (plan.state !== 'stopping') return saveAs('stopping', plan, records);
      // The seller stops a second time: the step's answer may never come.
      records.remove(SENT_STEPS, plan.id);
      return saveAs('cancelled', changeStep(plan, { state: 'uncertain' }), records);
    }
    default:
      throw unknownCommand('commander.control');
  }
}

function revisePlan(change: OperationPlanChange, sidecar: Sidecar): OperationPlan {
  const plan = planFor('revise', change, sidecar);
  const steps = change.steps.map(({ id, action, args, purpose }) => {
    const step = plan.steps.find(step => step.id === id);
    if (!step) throw notFound();
    return { ...step, action, args, purpose, state: 'pending', error: '', result: null };
  });
  const { questions } = change;
  const title = text(change, 'title').trim();
  const run_at = text(change, 'run_at');
  return propose({ ...plan, title, run_at, questions, steps, revision: plan.revision + 1 }, sidecar);
}

/** Takes the desktop's answer to a step. It isn't accepted when the program was restarted since the step was sent. */
function acceptResult(answer: DesktopResult, sidecar: Sidecar): { accepted: boolean } {
  const { records } = sidecar;
  const message = records.readAll(SENT_STEPS).find(({ token }) => token === answer.token);
  if (!message) return { accepted: false };
  const plan = findPlan(message.task_id, records);

  if ('error' in answer) {
    records.remove(SENT_STEPS, plan.id);
    const failed = changeStep(plan, { state: 'failed', error: answer.error });
    saveAs(plan.state === 'stopping' ? 'cancelled' : 'failed', failed, records);
  } else if (message.action === 'updates.install') {
    // The desktop installs only when the plan is then `updating`. Otherwise it reports a failure.
    const requested = changeStep(plan, { state: 'updating', result: answer.result });
    if (plan.state === 'running') saveAs('updating', requested, records);
  } else {
    records.remove(SENT_STEPS, plan.id);
    const done = changeStep(plan, { state: 'completed', result: answer.result ?? null });
    if (plan.state === 'stopping') saveAs('cancelled', done, records);
    else if (plan.state === 'paused' && openStep(done)) saveAs('paused', done, records);
    else run(done, sidecar);
  }
  return { accepted: true };
}

/** Compares the running version with the updates that plans have started. */
function checkInstallations(request: { version: string }, { records }: Sidecar): void {
  const version = requiredText(request, 'version');
  for (const plan of records.readAll(PLANS).filter(({ state }) => state === 'updating')) {
    const wanted = openStep(plan)?.result as { version: string };
    records.remove(SENT_STEPS, plan.id);
    if (isSameVersion(wanted.version, version)) {
      saveAs('completed', changeStep(plan, { state: 'completed' }), records);
    } else {
      const error = `更新没有装上，当前版本是 ${version}`;
      saveAs('failed', changeStep(plan, { state: 'failed', error }), records);
    }
  }
}

function findPlan(id: string, records: Records): OperationPlan {
  const plan = records.read(PLANS, id);
  if (!plan) throw notFound();
  return plan;
}

/** The plan that the seller saw. Refuses when it has changed since, or when its state doesn't allow the action. */
function planFor(action: PlanAction, shown: OperationPlanVersion, { records }: Sidecar): OperationPlan {
  const plan = findPlan(requiredText(shown, 'id'), records);
  if (shown.revision !== plan.revision || shown.digest !== plan.digest) throw revisionConflict();
  if (!STATES[plan.state].accepts.includes(action))
    throw refuse('任务状态已变化，请刷新后重试', 'state_conflict');
  return plan;
}

/** Saves a new version of a plan, which the seller has to confirm. */
function propose(
  plan: Omit<OperationPlan, 'digest' | 'state' | 'validation' | 'message'>,
  sidecar: Sidecar,
): OperationPlan {
  const { title, run_at } = plan;
  const steps = plan.steps.map(({ id, action, title, purpose, args }) => ({
    id,
    action,
    title,
    purpose,
    args,
  }));
  const digest = canonicalDigest({ title, run_at, steps });
  const errors = errorsIn(plan, sidecar);
  const validation = { ok: errors.length === 0, errors };
  return saveAs('draft', { ...plan, digest, validation }, sidecar.records);
}

function errorsIn(
  { title, run_at, steps }: Pick<OperationPlan, 'title' | 'run_at' | 'steps'>,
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

/** Runs a plan now, or at its time when that is in the future. */
function start(plan: OperationPlan, sidecar: Sidecar): OperationPlan {
  if (plan.run_at && new Date(plan.run_at) > now(sidecar)) return saveAs('scheduled', plan, sidecar.records);
  return run(plan, sidecar);
}

/** Continues with the first open step. A step that was already sent is not sent again. */
function run(plan: OperationPlan, sidecar: Sidecar): OperationPlan {
  const { records } = sidecar;
  const step = openStep(plan);
  if (!step) return saveAs('completed', plan, records);
  if (!records.read(SENT_STEPS, plan.id)) sendStep(plan, step, sidecar);
  return saveAs('running', changeStep(plan, { state: 'running', error: '' }), records);
}

function sendStep({ id }: OperationPlan, { action, args }: OperationStep, { records, emit }: Sidecar): void {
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
  state: OperationPlanState,
  plan: Omit<OperationPlan, 'state' | 'message'>,
  records: Records,
): OperationPlan {
  const entered = { ...plan, state, message: STATES[state].message };
  records.write(PLANS, plan.id, entered);
  return entered;
}

/** The first step that isn't completed: it is running, or it is the next one. */
function openStep({ steps }: OperationPlan): OperationStep | undefined {
  return steps.find(({ state }) => state !== 'completed');
}

function changeStep(plan: OperationPlan, change: Partial<OperationStep>): OperationPlan {
  const open = openStep(plan);
  return { ...plan, steps: plan.steps.map(step => (step === open ? { ...step, ...change } : step)) };
}
