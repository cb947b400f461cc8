import {
  type Discount,
  type ListedMarketingPlan,
  type MarketingCapabilities,
  type MarketingCheck,
  type MarketingPlan,
  type MarketingPlanForm,
  type MarketingTask,
  type MarketingTemplate,
  mayStartAgain,
} from '../../contract/marketing.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import type { Ask } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { oneAtATime } from '../kit/one-at-a-time.ts';
import { type Leaving, saveAndLeave } from '../kit/save-and-leave.ts';
import { readStored, writeStored } from '../kit/storage.ts';
import { READ_LIMIT, type TimeLimit } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';
import { forgetTyping, isTypingTaken } from '../kit/unsaved-texts.ts';
import { manage, readCheck, readPlan, storeForm } from './commands.ts';

export interface MarketingState {
  /** Undefined until they were read. */
  plans?: readonly ListedMarketingPlan[];
  templates?: readonly MarketingTemplate[];
  capabilities?: MarketingCapabilities;
  /** The open plan as it is stored. */
  plan: MarketingPlan | null;
  /** The same with the seller's edits. Without any, it is the same object. */
  form: MarketingPlanForm | null;
  /** What was sent in saves without an answer. One of them may be stored. */
  sent: readonly MarketingPlanForm[];
  /** What runs now, such as “正在保存方案”; empty when nothing does. Meanwhile, the plan can't be changed. */
  work: string;
  /** What the last check of this version has found. A hand-over takes its place. */
  check: MarketingCheck | null;
  /** What has become of this version after it was handed over. */
  task: MarketingTask | null;
  /** The answer to the hand-over was lost, and the task was found in the list. */
  wasFound: boolean;
  /** Why the last action has failed; empty when it worked. */
  failure: string;
  /** Somebody else has changed the plan since it was opened, so it can't be saved. */
  isOutdated: boolean;
  /** What the seller wants to apply to all products. Without values when that is done. */
  bulk: Discount;
}

/** The marketing plan that the seller works on. Nothing here throws, unless it says so: the state tells what has failed. */
export interface OpenMarketingPlan extends Followed<MarketingState>, Leaving {
  /** Reads the lists, and opens the plan that was open last. */
  start(): Promise<void>;
  /** Opens a plan, or a new one. What was edited in the last one is saved first. */
  open(id?: string): Promise<void>;
  openTemplate(id: string): Promise<void>;
  /** Takes another form, which may have other tiers. So what was typed for all products is dropped. */
  change(form: MarketingPlanForm): void;
  patch(part: Partial<MarketingPlanForm>): void;
  changeBulk(bulk: Discount): void;
  /** True when everything is stored. */
  save(): Promise<boolean>;
  saveAsTemplate(): Promise<boolean>;
  check(): Promise<void>;
  /** Hands the plan over, once for each of its versions. Answers its task. */
  handOver(): Promise<MarketingTask | undefined>;
  /** For the list of tasks, which follows them. The open plan then knows how far its own one is. Fails with the reason. */
  readTasks(): Promise<readonly MarketingTask[]>;
  /** Drops the edits, and shows what is stored. */
  reload(): Promise<void>;
  clearFailure(): void;
}

const NO_BULK: Discount = { mode: 'reduction', values: [] };

/** The key for the id of the plan that was open last. */
const LAST_PLAN = 'marketing.selected';

const HAND_OVER_LIMIT = {
  limitMs: 15_000,
  unanswered: '软件没有回应，结果未知。可以再交一次，不会重复提交。',
} satisfies TimeLimit;
const BUSY = '请等待当前保存完成';
const SAVING = '正在保存方案';
const OPENING = '正在打开方案';

/** `ask` answers true when the seller agrees. */
export function createOpenPlan(ask: Ask): OpenMarketingPlan {
  const { state, subscribe, change } = followedState<MarketingState>({
    plan: null,
    form: null,
    sent: [],
    work: '',
    check: null,
    task: null,
    wasFound: false,
    failure: '',
    isOutdated: false,
    bulk: NO_BULK,
  });
  const inTurn = oneAtATime();
  let tasks: readonly MarketingTask[] = [];
  /** What a hand-over does with each list of tasks while it waits for its answer. */
  let followHandOver = () => {};

  const isEdited = () => hasEdits(state());

  function tell(failure: unknown): void {
    if (failureText(failure).includes(REVISION_CONFLICT)) change({ isOutdated: true });
    else change({ failure: userErrorText(failure) });
  }

  /** One action at a time. Answers undefined when it has failed. */
  async function run<T>(work: string, action: () => Promise<T>): Promise<T | undefined> {
    if (state().work || !isTypingTaken()) return undefined;
    change({ work });
    return runNext(work, action);
  }

  /** The same, but it waits until the one before has ended. */
  function runNext<T>(work: string, action: () => Promise<T>): Promise<T | undefined> {
    return inTurn(async () => {
      change({ work, failure: '' });
      try {
        return await action();
      } catch (failure) {
        tell(failure);
        return undefined;
      } finally {
        change({ work: '' });
      }
    });
  }

  async function readPlans(): Promise<void> {
    const plans = (await invokeInBackground('marketing.list', {}, READ_LIMIT)) ?? [];
    const last = plans.find(({ id }) => id === readStored(LAST_PLAN));
    try {
      const plan = last && !state().plan && (await readPlan(last.id));
      // The seller may have opened another one meanwhile.
      if (plan && !state().plan && !state().work) show(plan);
    } finally {
      // One plan that can't be read doesn't keep the seller from the others.
      change({ plans: withPlan(plans, state().plan) });
    }
  }

  async function readTemplates(): Promise<void> {
    change({ templates: await manage({ action: 'template_list' }) });
  }

  async function readCapabilities(): Promise<void> {
    change({ capabilities: await manage({ action: 'capabilities' }) });
  }

  async function readTasks(): Promise<readonly MarketingTask[]> {
    // The seller's own program may answer nothing when there is none.
    tasks = (await manage({ action: 'task_list' })) ?? [];
    followHandOver();
    const { plan, work, task, failure } = state();
    if (work || isEdited()) return tasks;
    const newest = keepEqual(task, taskOf(plan) ?? task);
    // What was handed over without an answer has arrived after all.
    if (newest !== task && failure === HAND_OVER_LIMIT.unanswered) change({ failure: '', wasFound: true });
    change({ task: newest });
    return tasks;
  }

  function taskOf(plan: MarketingPlan | null): MarketingTask | null {
    if (!plan) return null;
    return tasks.find(({ plan_id, revision }) => plan_id === plan.id && revision === plan.revision) ?? null;
  }

  function show(plan: MarketingPlan): void {
    writeStored(LAST_PLAN, plan.id);
    change({
      plan,
      form: plan.form,
      sent: [],
      plans: withPlan(state().plans, plan),
      bulk: NO_BULK,
      check: null,
      task: taskOf(plan),
      wasFound: false,
      isOutdated: false,
    });
  }

  async function openNext(read: () => Promise<MarketingPlan>): Promise<void> {
    await run(OPENING, async () => {
      if (isEdited()) await savedPlan();
      show(await read());
    });
  }

  function edit(next: MarketingPlanForm): void {
    const { plan } = state();
    if (!plan) return;
    const form = keepEqual(plan.form, next);
    const task = hasEdits({ ...state(), form }) ? null : taskOf(plan);
    change({ form, task, check: null, wasFound: false });
  }

  /** The stored plan with all edits. Throws when it can't be saved. */
  async function savedPlan(): Promise<MarketingPlan> {
    const { plan, form, sent } = state();
    if (!plan || !form) throw new Error('请先新建或选择一个方案');
    if (!isEdited()) return plan;
    change({ sent: [...sent, form] });
    const answer = await storeForm(plan, form, sent).catch(failure => {
      if (!leavesDoubt(failureText(failure))) change({ sent });
      throw failure;
    });
    const saved = { ...answer, form: keepEqual(form, answer.form) };
    change({
      plan: saved,
      sent: [],
      // Nothing that was typed meanwhile is lost.
      form: state().form === form ? saved.form : state().form,
      plans: withPlan(state().plans, saved),
      isOutdated: false,
    });
    return saved;
  }

  async function handOver(): Promise<MarketingTask | undefined> {
    requireAppliedBulk(state());
    const plan = await savedPlan();
    const { id, revision } = plan;
    const check = await readCheck(plan);
    const isAgreed =
      check.valid && check.complete && (await agreesToAnother(plan)) && (await agreesTo(check.warnings));
    change({ check: isAgreed ? null : check, wasFound: false });
    if (!isAgreed) return undefined;
    // The answer can be late or lost. Then the list tells, and the seller can go on.
    const listed = Promise.withResolvers<MarketingTask>();
    followHandOver = () => {
      const task = taskOf(plan);
      if (task && !mayStartAgain(task)) listed.resolve(task);
    };
    try {
      const answer = manage({ action: 'dispatch', id, revision }, HAND_OVER_LIMIT);
      const task = await Promise.race([answer, listed.promise]);
      change({ task });
      return task;
    } catch (failure) {
      if (!leavesDoubt(failureText(failure))) throw failure;
      // It may have arrived.
      await readTasks().catch(() => {});
      const task = taskOf(plan);
      if (!task) throw failure;
      change({ task, wasFound: true });
      return task;
    }
  }

  /** An edited plan doesn't change the activity that its last version has become: the stores get a second one. */
  async function agreesToAnother(plan: MarketingPlan): Promise<boolean> {
    const earlier = (await readTasks()).find(task => task.plan_id === plan.id && !mayStartAgain(task));
    if (!earlier || taskOf(plan)) return true;
    return ask({
      title: '会再报名一个活动',
      content: earlier.submitted
        ? '这个方案修改前已经报名。原来的活动不会改变，也不会取消。'
        : '这个方案修改前可能已经报名。请先到店铺后台核对活动。',
      okText: '再报名一个',
      cancelText: '返回',
      leadsAway: true,
    });
  }

  /** A very low price may be a typing error, and buyers would get it. */
  async function agreesTo(warnings: string[]): Promise<boolean> {
    if (warnings.length === 0) return true;
    return ask({
      title: '有商品优惠后价格很低',
      content: warnings.join('\n'),
      okText: '价格无误，交给助手',
      cancelText: '返回修改',
      leadsAway: true,
    });
  }

  const leaving = saveAndLeave(ask, {
    hasEdits: isEdited,
    save: () => runNext(SAVING, savedPlan),
    drop: () => change({ form: state().plan?.form ?? null, sent: [] }),
    question: {
      title: '离开并放弃修改？',
      content: '方案没有保存成功。离开后，刚才的修改会丢失。',
      okText: '放弃修改',
      cancelText: '返回',
      danger: true,
    },
    busyReason: () => (state().work ? BUSY : ''),
  });

  return {
    state,
    subscribe,
    async start() {
      change({ failure: '' });
      await Promise.all([readPlans, readTemplates, readCapabilities].map(read => read().catch(tell)));
    },
    // Without an answer, a second try answers the same new plan.
    open: id => openNext(() => (id ? readPlan(id) : invokeInBackground('marketing.create', {}, READ_LIMIT))),
    openTemplate: id => openNext(() => manage({ action: 'template_use', id })),
    change(form) {
      edit(form);
      change({ bulk: NO_BULK });
    },
    patch(part) {
      const { form } = state();
      if (form) edit({ ...form, ...part });
    },
    changeBulk: bulk => change({ bulk }),
    save: async () => (await run(SAVING, savedPlan)) !== undefined,
    saveAsTemplate: async () =>
      (await run('正在存为模板', async () => {
        const { id } = await savedPlan();
        await manage({ action: 'template_save', id });
        await readTemplates().catch(() => {});
        return true;
      })) === true,
    async check() {
      await run('正在检查方案', async () => {
        change({ check: await readCheck(await savedPlan()) });
      });
    },
    handOver: () => run('正在交给助手', handOver),
    readTasks,
    async reload() {
      // A refused text is dropped with the other edits, and doesn't have to be corrected first.
      forgetTyping(document.body);
      await run(OPENING, async () => {
        const { plan } = state();
        if (plan) show(await readPlan(plan.id));
      });
    },
    clearFailure: () => change({ failure: '' }),
    ...leaving,
    end() {
      if (isEdited()) savedPlan().catch(() => {});
    },
  };
}

export function hasEdits({ plan, form, sent }: MarketingState): boolean {
  return plan !== null && (form !== plan.form || sent.length > 0);
}

/** Who has typed a discount for all products and not applied it would hand over the old ones. */
function requireAppliedBulk({ form, bulk }: MarketingState): void {
  if (form?.items.length && bulk.values.some(value => value !== null))
    throw new Error('全部商品的优惠还没有应用。请点“应用到全部”，或清空这个优惠');
}

/** The newest plan comes first. */
function withPlan(
  plans: readonly ListedMarketingPlan[] | undefined,
  plan: MarketingPlan | null,
): readonly ListedMarketingPlan[] | undefined {
  if (!plans || !plan) return plans;
  const { id, form } = plan;
  const entry = { id, kind: form.kind, name: form.name };
  return plans.some(listed => listed.id === id)
    ? plans.map(listed => (listed.id === id ? entry : listed))
    : [entry, ...plans];
}
