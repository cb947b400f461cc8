/*
 * Turns a plan into a task and, if the script names an executor, moves it on by timed steps until
 * it has ended. The first step notes the intent to submit, the next one records the result, and
 * that is copied to the stores and products of the task. Without an executor the task waits as 待执行
 * and carries the texts for setting the activity by hand. submit_intent decides what a restart may
 * do: once it is saved, the registration may have reached the platform.
 */
import {
  type MarketingItem,
  type MarketingPlan,
  type MarketingTask,
  type MarketingTaskStatus,
  mayStartAgain,
} from '../../contract/marketing.ts';
import { requiredText } from '../../contract/payload.ts';
import { timestamp } from '../clock.ts';
import { changeInBackground, type Kind, type Records } from '../database.ts';
import type { Script } from '../protocol/script.ts';
import { refuse, revisionConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { checkForm, nameInStore } from './check.ts';
import { activityText, offerText } from './discount-in-words.ts';
import { findPlan } from './plans.ts';

type MarketingExecutor = NonNullable<Script['marketing_executor']>;
type Ending = Pick<MarketingTask, 'status' | 'submitted' | 'execution_error'>;

const TASKS: Kind<MarketingTask> = { name: 'marketing_tasks' };

const NOT_ENABLED = '这台电脑不会自动报名，请到店铺后台设置活动';
const CLOSED = '软件中途关闭了，没有提交平台';

/** What the seller reads of each product then. All others aren't registered. */
const PRODUCT_STATUS: Partial<Record<MarketingTaskStatus, string>> = { 已完成: '已报名', 待核验: '待核验' };

/**
 * submitted is true only where success is known. unclear has false although something may have
 * been sent, so its status has to be read along with it.
 */
const ENDINGS: Record<MarketingExecutor, Ending> = {
  done: { status: '已完成', submitted: true, execution_error: '' },
  failed: { status: '失败', submitted: false, execution_error: '平台没有打开活动报名页，没有提交' },
  unclear: { status: '待核验', submitted: false, execution_error: '提交后店铺没有答复' },
};

/**
 * The script is asked at each call, so a change of the executor takes effect while the program
 * runs.
 */
export function executor({ script }: Sidecar): MarketingExecutor | undefined {
  return script().marketing_executor;
}

/** Newest first. */
export function readMarketingTasks(records: Records): readonly MarketingTask[] {
  return records
    .readAll(TASKS)
    .toReversed()
    .map(task => {
      // Saving a plan doesn't touch its tasks, so this is found at reading time: a waiting task of
      // revision 2 is outdated once its plan is at revision 3.
      const isOutdated = task.status === '待执行' && findPlan(records, task.plan_id).revision > task.revision;
      return isOutdated ? outdated(task) : task;
    });
}

/** Otherwise the seller would set the old prices by hand. */
function outdated(task: MarketingTask): MarketingTask {
  // This goes to the stores and products but not to the task itself. It stays 待执行, the status by
  // which dispatchPlan finds old tasks to remove.
  const status = '待更新';
  return {
    ...task,
    execution_error: '方案已修改，请重新交给助手',
    stores: task.stores.map(store => ({ ...store, status, message: '方案已修改' })),
    product_results: task.product_results.map(result => ({ ...result, status })),
  };
}

/** What was about to be submitted when the last process ended may be registered. It is never sent again. */
export function prepareMarketing({ records }: Sidecar): void {
  records.change(() => {
    for (const task of readMarketingTasks(records)) {
      // Timers end with their process, so a task still 执行中 at the start would stay that way. This
      // has to run before the first dispatch, or it would end a task that has just begun.
      if (task.status !== '执行中') continue;
      const failed = { status: '失败', submitted: false, execution_error: CLOSED } as const;
      end(task, task.submit_intent ? ENDINGS.unclear : failed, records);
    }
  });
}

/** A version of a plan has one task, however often it is handed over. */
export function dispatchPlan(request: { id: string; revision: number }, sidecar: Sidecar): MarketingTask {
  const { records } = sidecar;
  const plan = findPlan(records, requiredText(request, 'id'));
  // Otherwise prices would go out that the caller hasn't seen.
  if (request.revision !== plan.revision) throw revisionConflict();
  const own = readMarketingTasks(records).filter(({ plan_id }) => plan_id === plan.id);
  const known = own.find(task => task.revision === plan.revision);
  if (known && !canStart(known, sidecar)) return known;
  // Checked anew, because a plan that passed before can fail now, for example when its start time
  // has gone by. It comes before the removal below, so a refused plan leaves the earlier tasks in
  // place.
  const check = checkForm(plan.form, sidecar);
  if (!check.valid) throw refuse(check.errors.join('；'), 'invalid_plan');
  // An earlier version that still waits would give the stores a second discount.
  for (const { id, status } of own) if (id !== known?.id && status === '待执行') records.remove(TASKS, id);
  const starts = executor(sidecar) !== undefined;
  // A task that starts again keeps its id but gets a new number for the run.
  const execution_id = starts ? records.nextId('RUN-') : '';
  const task: MarketingTask = {
    id: known?.id ?? records.nextId('MT-'),
    plan_id: plan.id,
    plan_name: plan.form.name,
    source: '本机方案',
    revision: plan.revision,
    check,
    ...resultsOf(plan, starts ? '执行中' : '待执行', sidecar),
    execution_id,
    execution_ref: execution_id,
    execution_error: starts ? '' : NOT_ENABLED,
    submitted: false,
    submit_intent: false,
    observation: null,
  };
  // The timer can't fire before this function has returned, so the first step finds the task that
  // is saved in the next line.
  if (starts) setTimeout(() => takeStep(task.id, sidecar), sidecar.script().step_ms);
  return save(records, task);
}

function canStart(task: MarketingTask, sidecar: Sidecar): boolean {
  // A failed task can be built again without an executor, and then it waits for the seller. One
  // that waits already needs an executor, or it would just wait again.
  return mayStartAgain(task) && (task.status === '失败' || executor(sidecar) !== undefined);
}

/** First it notes that it submits, and then it does. */
function takeStep(id: string, sidecar: Sidecar): void {
  const { records, script } = sidecar;
  changeInBackground(records, () => {
    // Read afresh, as the task may have been changed or removed since the timer was set.
    const task = records.read(TASKS, id);
    const ending = executor(sidecar) ?? 'failed';
    if (task?.status !== '执行中') return;
    // failed ends in the first step, before any intent is noted. done and unclear take two: with a
    // step_ms of 20 they end after about 40 ms.
    if (task.submit_intent || ending === 'failed') {
      const observation = { 执行编号: task.execution_id, 时间: timestamp(sidecar), 页面: '营销活动报名' };
      end({ ...task, observation }, ENDINGS[ending], records);
    } else save(records, { ...task, submit_intent: true });
  });
  // After the first step the task is still running and gets another timer. One that has ended or
  // is gone gets none, which stops the chain.
  if (records.read(TASKS, id)?.status === '执行中') setTimeout(() => takeStep(id, sidecar), script().step_ms);
}

function end(task: MarketingTask, ending: Ending, records: Records): void {
  // An empty execution_error stands for success and gives the stores 全部报名. Their message is
  // replaced, while the offer of each product stays.
  const { status, execution_error } = ending;
  save(records, {
    ...task,
    ...ending,
    stores: task.stores.map(store => ({ ...store, status, message: execution_error || '全部报名' })),
    product_results: task.product_results.map(result => ({
      ...result,
      status: PRODUCT_STATUS[status] ?? '未报名',
      error: execution_error,
    })),
  });
}

function resultsOf({ form }: MarketingPlan, status: MarketingTaskStatus, sidecar: Sidecar) {
  // Stores keep the order in which they first appear in the form. A group has at least one item,
  // so the first one below exists.
  const stores = Map.groupBy(form.items, ({ store_id }) => store_id);
  return {
    status,
    stores: [...stores].map(([store_id, items]) => ({
      store_id,
      count: items.length,
      status,
      message: activityText(form),
      store_name: (items[0] as MarketingItem).store_name,
    })),
    product_results: form.items.map(item => ({
      product_id: item.product_id,
      name: nameInStore(item, sidecar),
      offer: offerText(form, item),
      status,
      error: '',
    })),
  };
}

function save(records: Records, task: MarketingTask): MarketingTask {
  records.write(TASKS, task.id, task);
  return task;
}
