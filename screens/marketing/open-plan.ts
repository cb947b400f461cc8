import type {
  Discount,
  ListedMarketingPlan,
  MarketingCheck,
  MarketingForm,
  MarketingPlan,
  MarketingTask,
  MarketingTemplate,
} from '../../contract/marketing.ts';
import { REVISION_CONFLICT } from '../../contract/phrases.ts';
import type { Ask } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import type { Guarded } from '../kit/keep-window-open.ts';
import { readPageState, writePageState } from '../kit/page-state.ts';
import { READ_LIMIT, SAVE_LIMIT, type TimeLimit, withTimeLimit } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';
import { isTypingTaken, mayLeaveTyping, settleTyping } from '../kit/unsaved-texts.ts';
import { manage } from './manage.ts';

export interface MarketingState {
  /** Undefined until they were read. */
  plans?: readonly ListedMarketingPlan[];
  templates?: readonly MarketingTemplate[];
  /** The open plan as it is stored. */
  plan: MarketingPlan | null;
  /** The same with the seller's edits. */
  form: MarketingForm | null;
  /** What runs now, such as “正在保存方案”; empty when nothing does. Meanwhile, the plan can't be changed. */
  work: string;
  /** What the last check of this version has found. */
  check: MarketingCheck | null;
  /** What has become of this version after it was handed over. */
  task: MarketingTask | null;
  /** The answer to the hand-over was lost, and the task was found in the list. */
  wasFound: boolean;
  /** Why the last action has failed; empty when it worked. */
  failure: string;
  /** Somebody else has changed the plan since it was opened, so it can't be saved. */
  isOutdated: boolean;
  /** What the seller wants to apply to all products. */
  bulk: Discount;
}

/** The marketing plan that the seller works on. Nothing here throws, unless it says so: the state tells what has failed. */
export interface OpenMarketingPlan extends Followed<MarketingState>, Guarded {
  readLists(): Promise<void>;
  /** Opens a plan, or a new one. What was edited in the last one is saved first. */
  open(id?: string): Promise<void>;
  openTemplate(id: string): Promise<void>;
  change(form: MarketingForm): void;
  patch(part: Partial<MarketingForm>): void;
  changeBulk(bulk: Discount): void;
  /** True when everything is stored. */
  save(): Promise<boolean>;
  saveAsTemplate(): Promise<boolean>;
  check(): Promise<void>;
  /** Hands the plan over, once for each of its versions. */
  handOver(): Promise<void>;
  /** Drops the edits, and shows what is stored. */
  reload(): Promise<void>;
  clearFailure(): void;
  /** For the way to another page. Fails with the reason while something runs. */
  leave(): Promise<boolean>;
}

export const NO_BULK: Discount = { mode: 'reduction', values: [] };

/** The key for the id of the plan that was open last. */
const LAST_PLAN = 'marketing.plan';
/** How long the seller waits for a save before they are asked whether to leave without it. */
const LEAVE_MS = 3000;

const HAND_OVER_LIMIT: TimeLimit = {
  limitMs: 15_000,
  unanswered: '软件没有回应，任务列表里还没有这次任务。请先刷新任务，再决定是否重新交给助手。',
};
const BUSY = '请等待当前保存完成';

/** `ask` answers true when the seller agrees. */
export function createOpenPlan(ask: Ask): OpenMarketingPlan {
  const { state, subscribe, change } = followedState<MarketingState>({
    plan: null,
    form: null,
    work: '',
    check: null,
    task: null,
    wasFound: false,
    failure: '',
    isOutdated: false,
    bulk: NO_BULK,
  });
  /** What was sent in a save without an answer. */
  let unanswered: MarketingForm | null = null;

  const isEdited = () => state().form !== (state().plan?.form ?? null);

  /** One action at a time. Answers undefined when it has failed. */
  async function run<T>(work: string, action: () => Promise<T>): Promise<T | undefined> {
    if (state().work || !isTypingTaken()) return undefined;
    change({ work, failure: '' });
    try {
      return await action();
    } catch (failure) {
      change({ failure: userErrorText(failure) });
      return undefined;
    } finally {
      change({ work: '' });
    }
  }

  async function readPlans(): Promise<void> {
    const plans = await invokeInBackground('marketing.list', {}, READ_LIMIT);
    change({ plans: keepEqual(state().plans, plans) });
  }

  async function readTemplates(): Promise<void> {
    const templates = await manage({ action: 'template_list' }, READ_LIMIT);
    change({ templates: keepEqual(state().templates, templates) });
  }

  async function readLists(): Promise<void> {
    const tell = (failure: unknown) => change({ failure: userErrorText(failure) });
    await Promise.all([readPlans().catch(tell), readTemplates().catch(tell)]);
  }

  function select(plan: MarketingPlan): void {
    unanswered = null;
    writePageState(LAST_PLAN, plan.id);
    change({
      ...{ plan, form: plan.form, bulk: NO_BULK },
      ...{ check: null, task: null, wasFound: false, isOutdated: false },
    });
  }

  function edit(form: MarketingForm): void {
    if (state().form) change({ form, check: null, task: null, wasFound: false });
  }

  /** The stored plan with all edits. Throws when it can't be saved. */
  async function savedPlan(): Promise<MarketingPlan> {
    const { plan, form } = state();
    if (!plan || !form) throw new Error('请先新建或选择一个方案');
    if (!isEdited()) return plan;
    const saved = await store(plan, form);
    unanswered = null;
    // Nothing that was typed meanwhile is lost.
    change({ plan: saved, form: state().form === form ? saved.form : state().form, isOutdated: false });
    await readPlans().catch(() => {});
    return saved;
  }

  async function store({ id, revision }: MarketingPlan, form: MarketingForm): Promise<MarketingPlan> {
    const earlier = unanswered;
    unanswered = form;
    try {
      return await invokeInBackground('marketing.save', { id, revision, form }, SAVE_LIMIT);
    } catch (failure) {
      if (!failureText(failure).includes(REVISION_CONFLICT)) throw failure;
      const stored = await invokeInBackground('marketing.get', { id }, READ_LIMIT);
      if (isSame(stored.form, form)) return stored;
      // An earlier save has arrived, and only its answer was lost.
      if (earlier && isSame(stored.form, earlier)) return store(stored, form);
      change({ isOutdated: true });
      throw failure;
    }
  }

  async function handOver(): Promise<void> {
    const { id, revision } = await savedPlan();
    const isMeant = (task: MarketingTask) => task.plan_id === id && task.revision === revision;
    change({ check: null, task: null, wasFound: false });
    try {
      change({ task: await manage({ action: 'dispatch', id, revision }, HAND_OVER_LIMIT) });
    } catch (failure) {
      // It may have arrived. The same version is never handed over a second time.
      const tasks = await manage({ action: 'task_list' }, READ_LIMIT).catch(() => []);
      const task = tasks.find(isMeant);
      if (!task) throw failure;
      change({ task, wasFound: true });
    }
  }

  async function mayLeave(): Promise<boolean> {
    if (!(await mayLeaveTyping(ask))) return false;
    if (!isEdited()) return true;
    change({ work: '正在保存方案', failure: '' });
    try {
      await withTimeLimit(savedPlan(), { limitMs: LEAVE_MS });
      return true;
    } catch {
      const agreed = await ask({
        title: '放弃修改并离开？',
        content: '方案没有保存成功。离开后，刚才的修改会丢失。',
        okText: '放弃修改',
        cancelText: '返回',
        danger: true,
      });
      if (agreed) change({ form: state().plan?.form ?? null });
      return agreed;
    } finally {
      change({ work: '' });
    }
  }

  return {
    state,
    subscribe,
    async readLists() {
      await readLists();
      const last = readPageState(LAST_PLAN);
      const isListed = state().plans?.some(({ id }) => id === last);
      if (isListed && !state().plan)
        select(await invokeInBackground('marketing.get', { id: String(last) }, READ_LIMIT));
    },
    async open(id) {
      await run('正在打开方案', async () => {
        if (isEdited()) await savedPlan();
        select(
          await (id ? invokeInBackground('marketing.get', { id }) : invokeInBackground('marketing.create')),
        );
        await readPlans();
      });
    },
    async openTemplate(id) {
      await run('正在打开方案', async () => {
        if (isEdited()) await savedPlan();
        select(await manage({ action: 'template_use', id }));
        await readPlans();
      });
    },
    change: edit,
    patch(part) {
      const { form } = state();
      if (form) edit({ ...form, ...part });
    },
    changeBulk: bulk => change({ bulk }),
    save: async () => (await run('正在保存方案', savedPlan)) !== undefined,
    saveAsTemplate: async () =>
      (await run('正在存为模板', async () => {
        const { id } = await savedPlan();
        await manage({ action: 'template_save', id });
        await readTemplates().catch(() => {});
        return true;
      })) === true,
    async check() {
      await run('正在检查方案', async () => {
        const { id } = await savedPlan();
        const check = await invokeInBackground('marketing.check', { id });
        change({ check, task: null, wasFound: false });
      });
    },
    async handOver() {
      await run('正在交给助手', handOver);
    },
    async reload() {
      await run('正在打开方案', async () => {
        const { plan } = state();
        if (plan) select(await invokeInBackground('marketing.get', { id: plan.id }));
      });
    },
    clearFailure: () => change({ failure: '' }),
    hasUnsavedEdits: () => !settleTyping() || isEdited(),
    mayLeave,
    async leave() {
      if (state().work) throw new Error(BUSY);
      return mayLeave();
    },
    end() {
      if (isEdited()) savedPlan().catch(() => {});
    },
  };
}

function isSame(one: MarketingForm, other: MarketingForm): boolean {
  return keepEqual(one, other) === one;
}
