import type { Draft, DraftCheck, DraftState } from '../../contract/listings/drafts.ts';
import type { Ask, Question } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { questionAboutTwin } from '../kit/listed-already.ts';
import { same } from '../kit/merge-changes.ts';
import type { Navigate } from '../kit/navigate.ts';
import { selectTasks, writeTaskHandoff } from '../kit/task-handoff.ts';
import { STEP_LIMIT } from '../kit/time-limit.ts';
import { questionAboutLoss } from './below-cost-question.ts';
import { CREATE_TASK, type DraftEditor, JOIN_LIST, KEEP_AS_TASK, PUBLISH } from './draft-editor/index.ts';
import { listingImages } from './image-tool/index.ts';
import { openPlannedListing } from './planned-listing.ts';
import { arePricesApplied } from './unapplied-price.ts';

/** The steps from a filled-in draft to its running publish tasks. Failures are shown on the page and never thrown. */
export interface Listing {
  /** Takes all steps that the draft still needs, and starts the tasks. */
  createAndStart(): Promise<void>;
  /** The same steps one by one, for use after a failure. */
  createTask(): Promise<void>;
  joinList(): Promise<void>;
  /** Shows the tasks of the draft's product, and starts none. */
  openTasks(): Promise<void>;
}

interface ListingServices {
  editor: DraftEditor;
  ask: Ask;
  navigate: Navigate;
  /**
   * Only for the draft of an adopted plan. Called right before anything is created: it fails when the draft or its plan isn't
   * what the seller sees.
   */
  requireAdopted?(): Promise<void>;
}

/** The name of the main action, for each state of the draft. */
export const MAIN_ACTIONS: Readonly<Record<DraftState, string>> = {
  editing: '创建并开始上架',
  syncing: '继续核对并上架',
  created: '加入并开始上架',
  ready: '继续执行上架',
};

export const CREATE_TASK_AGAIN = '继续核对创建结果';
/** What the seller reads until then. */
export const CREATION_UNFINISHED =
  '创建尚未完成，内容已锁定。继续核对会先查询远端记录，不重复创建；请保持原飞书配置。';
export const SEE_TASKS = '查看上架任务';

/** Afterwards, no image can be put into the listing any more. */
const WITHOUT_IMAGE: Question = {
  title: '新图片还没有放进商品',
  content: 'AI图片还在制作或还没有取回。现在创建商品，这张图片就用不上了，已扣的费用不退。',
  okText: '不等图片，继续',
  cancelText: '返回等图片',
};

/** Why the steps ended early: the check has found something, or the seller doesn't approve it. */
type Stopped = DraftCheck | { declined: true };

const CHANGED = '资料刚刚在别处有改动，已读取最新内容，请核对后再试';

const CREATE_LIMIT = {
  ...STEP_LIMIT,
  unanswered: '结果未知：商品可能已经创建。请稍后继续，软件会先核对，不会重复创建。',
};

export function createListing({ editor, ask, navigate, requireAdopted }: ListingServices): Listing {
  async function reread(id: string): Promise<Draft> {
    const draft = await invokeInBackground('builder.get', { id });
    editor.acceptBuilderItem(draft);
    return draft;
  }

  /** Checks the draft and creates its product. When the check stops this, its result is returned. */
  async function commit(open: Draft, shown: Draft): Promise<Stopped | undefined> {
    const { id, state } = open;
    // Only the page of a plan asks about paid images, and shows the prices of each store.
    if (!requireAdopted && state === 'editing' && (await openPlannedListing(navigate, id)))
      return { declined: true };
    if (!same([open.form, open.assets], [shown.form, shown.assets])) throw new Error(CHANGED);
    const check = await editor.checkWithApproval({ ofEveryWarning: requireAdopted !== undefined });
    if (requireAdopted && check.requires_confirmation && check.errors.length === 0) return { declined: true };
    if (!check.ok || check.requires_confirmation || !editor.isPageOpen()) return check;
    const questions = state === 'editing' ? await openQuestions(open) : [];
    for (const question of questions)
      if (!(await ask({ ...question, leadsAway: true }))) return { declined: true };
    if (questions.length > 0) {
      // Others may have changed the draft while the seller decided.
      const { revision } = await invokeInBackground('builder.get', { id });
      if (revision !== editor.state().draft?.revision) throw new Error(CHANGED);
    }
    await requireAdopted?.();
    await invokeInBackground('builder.commit', { id }, CREATE_LIMIT);
    return undefined;
  }

  async function openQuestions(draft: Draft): Promise<Question[]> {
    const { stores } = editor.state();
    const questions = [
      questionAboutLoss(draft.form, stores),
      await questionAboutTwin(draft, stores),
      listingImages.isAwaited(draft.id) && WITHOUT_IMAGE,
    ];
    return questions.filter(question => question !== undefined && question !== false);
  }

  async function readCreated(id: string): Promise<Draft> {
    const draft = await reread(id);
    if (!isCreated(draft)) throw new Error('商品记录还没有创建完成，请稍后继续');
    return draft;
  }

  async function authorize({ id }: Draft): Promise<Draft> {
    const draft = await invokeInBackground('builder.authorize', { id }, CREATE_LIMIT);
    editor.acceptBuilderItem(draft);
    if (draft.state !== 'ready') throw new Error('商品还没有加入上架列表，请稍后继续');
    return draft;
  }

  async function createAndStart(open: Draft, shown: Draft): Promise<Stopped | undefined> {
    if (open.state !== 'editing') {
      // A copy may have been published since this was created.
      const question = await questionAboutTwin(open, editor.state().stores);
      if (question && !(await ask(question))) return { declined: true };
    }
    if (!isCreated(open)) {
      const check = await commit(open, shown);
      if (check) return check;
    }
    let draft = await readCreated(open.id);
    if (draft.state === 'created' && editor.isPageOpen()) draft = await authorize(draft);
    if (!editor.isPageOpen()) return undefined;
    writeTaskHandoff(draft);
    selectTasks(draft.form, draft.steps?.product?.id);
    await navigate('tasks');
    return undefined;
  }

  return {
    async createAndStart() {
      const { draft } = editor.state();
      if (!draft || !(isCreated(draft) || arePricesApplied())) return;
      await editor.runBuilderAction(createAndStart, requireAdopted ? PUBLISH : MAIN_ACTIONS[draft.state]);
    },
    async createTask() {
      if (!arePricesApplied()) return;
      const label = editor.state().draft?.state === 'syncing' ? CREATE_TASK_AGAIN : CREATE_TASK;
      await editor.runBuilderAction(
        async (open, shown) => {
          const check = await commit(open, shown);
          if (!check) await readCreated(open.id);
          return check;
        },
        requireAdopted ? KEEP_AS_TASK : label,
      );
    },
    async joinList() {
      const agreed = await ask({
        title: JOIN_LIST,
        content: '加入后，商品会出现在发布日期当天的上架任务中，由你手动开始。现在不会发布。',
        okText: '加入列表',
        cancelText: '返回',
      });
      if (!agreed) return;
      await editor.runBuilderAction(async open => {
        const draft = await authorize(open);
        if (editor.isPageOpen()) selectTasks(draft.form, draft.steps?.product?.id);
      }, JOIN_LIST);
    },
    async openTasks() {
      await editor.runBuilderAction(async open => {
        await invokeInBackground('tasks.sync', { publish_date: open.form.publish_date ?? '' }, STEP_LIMIT);
        if (!editor.isPageOpen()) return;
        selectTasks(open.form, open.steps?.product?.id);
        await navigate('tasks');
      }, SEE_TASKS);
    },
  };
}

function isCreated({ state }: Draft): boolean {
  return state === 'created' || state === 'ready';
}
