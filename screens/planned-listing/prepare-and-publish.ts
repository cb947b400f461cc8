import type { OneclickSet } from '../../contract/images/oneclick-set.ts';
import { type Draft, type DraftForm, storeOptions } from '../../contract/listings/drafts.ts';
import type { Qualification } from '../../contract/products/preparation.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { createListing } from '../builder/create-and-start.ts';
import { type DraftEditor, KEEP_AS_TASK } from '../builder/draft-editor/index.ts';
import { pickImages } from '../builder/pick-images.ts';
import type { Ask, Question } from '../kit/actions/index.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import type { TimeLimit } from '../kit/time-limit.ts';
import { areBeingMade, areMadeHere, PAID_IMAGES_STAY } from '../plan/image-progress.ts';
import { imageOrder, policyFor } from '../plan/image-source.ts';
import type { OpenSet } from '../plan/images/oneclick/open-set.ts';
import { openSet } from '../plan/images/oneclick/open-sets.ts';
import { countUnlisted, unlistedText } from '../plan/images/oneclick/set-phases.ts';
import { yuanText } from '../plan/images/oneclick/spending-limits.ts';
import { stopImages } from '../plan/images/stop-images.ts';
import type { ActionContent, OpenProduct, PlannedJob, ProductCommand } from '../plan/open-product/index.ts';
import {
  hintsOf,
  type ListingStep,
  listingSteps,
  nextStep,
  type PreparingTask,
} from './steps-before-publishing.ts';
import { obstacleOf } from './unusable-plan.ts';

/** What the seller can have done on the page. The page shows how it ended; nothing here throws. */
export interface ListingActions extends Record<Exclude<StepAction, 'answer'>, () => Promise<void>> {
  /** How far the preparation is. */
  preparing: Followed<Preparing>;
  /** The seller answers for the store, because its own page can't be read. */
  answer(qualification: Qualification): Promise<void>;
  /** Creates the product record, or only notes the listing as long as it isn't complete. */
  keep(isComplete: boolean): Promise<void>;
  publish(): Promise<void>;
  /** Shows the publish tasks, without starting them. */
  openTasks(): Promise<void>;
  /** Whether a product record may exist although the draft doesn't say so. */
  isInDoubt(job: PlannedJob, draft: Draft): boolean;
}

export interface Preparing {
  /** What runs, as the seller reads it. Empty when nothing does. */
  work: string;
  /**
   * The prices that the seller has confirmed, when something was missing then. Once it isn't any more, the preparation goes
   * on by itself, unless there are other prices.
   */
  waitsWith: string | null;
}

interface Services {
  editor: DraftEditor;
  product: OpenProduct;
  ask: Ask;
  navigate: Navigate;
  /** The plan that the page shows now. */
  handoff(): PlanHandoff;
  /** Whether images cost nothing. */
  isSimulated(): boolean;
}

/** The actions that settle a step, with their names on the buttons. */
export const ACTIONS = {
  prepare: '准备内容',
  answer: '自己确认',
  certificate: '添加资质图片',
  own: '改用自己的图',
} as const;

export type StepAction = keyof typeof ACTIONS;

const WORK: Record<PreparingTask | 'answer' | 'own' | 'stop', string> = {
  verify: '正在核对店铺要求…',
  prepare: '正在确认售价，准备标题和SKU…',
  prices: '正在确认售价…',
  answer: '正在记下你确认的要求…',
  own: '正在把商品照片放进商品…',
  stop: '正在停止做图，等手上的一张做完…',
};

const LEAVE_MADE = { title: '改用自己的图？', okText: '改用自己的图', cancelText: '返回' };

/** A store's page that takes longer doesn't answer any more. It can be looked at again without harm. */
const LOOK_LIMIT = { limitMs: 60_000, unanswered: '店铺后台没有答复，请再试一次' };

const PLACE = 'listing';
/** Has an outcome only when the last commit was refused. Then there is no record that the seller has to look for. */
const REFUSED = 'listing.refused';

export function createListingActions({
  editor,
  product,
  ask,
  navigate,
  handoff,
  isSimulated,
}: Services): ListingActions {
  let wasSent = false;
  const preparing = followedState<Preparing>({ work: '', waitsWith: null });

  const listing = createListing({
    editor,
    ask,
    navigate,
    async requireAdopted() {
      const { revision } = await readAdopted();
      if (revision !== editor.state().draft?.revision) throw new Error('资料刚刚在别处有改动，请核对后再试');
      wasSent = true;
      product.tell(REFUSED, null);
    },
  });

  async function readAdopted(): Promise<PlannedJob> {
    await product.read();
    return adopted();
  }

  /** Fails when the seller sees another plan than the product has now. To go on with that one could publish it. */
  function adopted(): PlannedJob {
    const { job, readFailure } = product.state();
    if (!job || readFailure) throw new Error(readFailure || '没能读到商品方案，请稍后再试一次');
    const { draft } = editor.state();
    const obstacle = draft && obstacleOf(job, draft, handoff());
    if (obstacle) throw new Error(obstacle.text);
    return job;
  }

  /** Sends an action on the product. Fails when it has failed. */
  async function send<T extends ProductCommand>(
    type: T,
    content: ActionContent<T>,
    limit?: TimeLimit,
  ): Promise<void> {
    const { work } = product.state();
    if (work) throw new Error(`${work.label}，请等它完成`);
    const answer = await product.act(type, content, { place: PLACE, limit });
    if (!answer) throw new Error(product.state().outcomes[PLACE]?.text);
  }

  /** The draft has just been saved, and actions on the product name its revision. */
  async function onProduct(
    label: string,
    task: (draft: Draft, job: PlannedJob) => Promise<void>,
  ): Promise<void> {
    await editor.runBuilderAction(async draft => {
      await task(draft, await readAdopted());
      await editor.followStored();
    }, label);
    preparing.change({ work: '' });
  }

  function isInDoubt({ commit_started }: PlannedJob, draft: Draft): boolean {
    return commit_started === true && draft.state === 'editing' && !product.state().outcomes[REFUSED];
  }

  /** Once there is a product record, main images that were made with one click can't get into the listing any more. */
  async function mayLeaveOut(images: OpenSet): Promise<boolean> {
    await images.read();
    const { set } = images.state();
    const made = set ? countUnlisted(set) : 0;
    if (!set || (made === 0 && !set.working)) return true;
    if (!(await ask(leaveOut(set, made, isSimulated())))) {
      images.open('oneclick');
      await navigate('plan-images');
      return false;
    }
    if (set.working) await images.stop('pause');
    return true;
  }

  async function create(take: () => Promise<void>): Promise<void> {
    const { job } = product.state();
    const { draft } = editor.state();
    if (job && draft && isInDoubt(job, draft) && !(await ask(createAgain(draft)))) return;
    if (draft?.state === 'editing' && !(await mayLeaveOut(openSet(product)))) return;
    wasSent = false;
    await take();
    await product.read();
    const { message } = editor.state();
    // While an earlier commit is still awaited, a new one is refused, too.
    if (wasSent && message?.kind === 'error' && !product.state().job?.in_work)
      product.tell(REFUSED, { kind: 'error', text: message.text });
  }

  /** The steps of the page, as they are now. */
  function steps(): ListingStep[] {
    const state = editor.state();
    const { draft, stores } = state;
    return draft ? listingSteps({ job: adopted(), draft, stores, hints: hintsOf(draft, state) }) : [];
  }

  const tasks: Record<PreparingTask, (job: PlannedJob) => Promise<void>> = {
    verify: () => send('sop.preparation_verify_store', {}, LOOK_LIMIT),
    prepare: () => send('sop.preparation_plan_continue', {}),
    async prices({ preparation: { pricing, matrix } }) {
      if (!matrix && pricing?.mode === 'direct') return send('sop.preparation_sku_confirm', {});
      await send('sop.preparation_confirm', {});
      await send('sop.preparation_sku_produce', {});
    },
  };

  /**
   * Does all that the steps of the page leave to it, each with the newest product. It stops at the first one that needs the
   * seller. What was done before an interruption isn't done again.
   */
  async function prepare(): Promise<void> {
    preparing.change({ waitsWith: null });
    await editor.runBuilderAction(async (_, shown) => {
      await readAdopted();
      const seen = pricesOf(shown.form);
      const done = new Set<PreparingTask>();
      for (;;) {
        // Only the formal check knows which attributes the stores demand.
        if (!editor.state().checkCurrent) await editor.checkQuietly();
        const open = steps();
        const next = nextStep(open);
        if (!next?.task || done.has(next.task)) {
          const isPrepared = open.every(({ state }) => state !== 'next' && state !== 'later');
          if (next?.state === 'open' && !isPrepared) preparing.change({ waitsWith: seen });
          return;
        }
        if (pricesOf(adopted().form) !== seen) throw new Error('售价刚刚在别处有改动，请核对后再试');
        done.add(next.task);
        preparing.change({ work: WORK[next.task] });
        await tasks[next.task](adopted());
        if (editor.state().draft?.revision !== adopted().revision) await editor.followStored();
      }
    }, ACTIONS.prepare);
    preparing.change({ work: '' });
  }

  return {
    preparing,
    prepare,
    answer: qualification =>
      onProduct(ACTIONS.answer, async ({ form }) => {
        preparing.change({ work: WORK.answer });
        await send('sop.preparation_save', { data: { qualification } });
        const options_confirmation = { selection: storeOptions(form) };
        await send('sop.preparation_confirm', { options_confirmation, basics_only: true });
      }),
    certificate: () => pickImages(editor, { category: 'qualification' }),
    async own() {
      const { job } = product.state();
      if (!job) return;
      const isBegun = imageOrder(job)?.state === 'claimed';
      if (isBegun && !(await ask(leaveMade(job)))) return;
      await onProduct(ACTIONS.own, async (_, current) => {
        const { preparation } = current;
        if (isBegun && areMadeHere(current)) {
          preparing.change({ work: WORK.stop });
          await stopImages(current.id);
        }
        preparing.change({ work: WORK.own });
        const { adopted, adopted_rule_hits: hits = [] } = preparation.operation_plan ?? {};
        await send('sop.preparation_listing_prepare', {
          execution_policy: policyFor('photos', adopted?.execution_policy ?? {}),
          // Only the images change. What the seller has confirmed in the texts holds.
          confirmed_rule_hits: hits.map(({ id }) => id),
        });
        // It is a new version of the plan.
        const { id } = product.state().job?.preparation.operation_plan?.adopted_version ?? {};
        if (id && editor.isPageOpen()) await navigate('builder', { ...handoff(), frozen_version_id: id });
      });
    },
    async keep(isComplete) {
      if (isComplete) return create(listing.createTask);
      const { frozen_version_id } = handoff();
      await onProduct(KEEP_AS_TASK, () => send('sop.preparation_listing_save', { frozen_version_id }));
    },
    publish: () => create(listing.createAndStart),
    openTasks: listing.openTasks,
    isInDoubt,
  };
}

/** What the seller confirms, as a text that changes with each price. */
export function pricesOf({ skus = [], store_overrides = {} }: DraftForm): string {
  const ofStores = Object.values(store_overrides).map(offers =>
    Object.entries(offers).map(([id, { price }]) => [id, price]),
  );
  return JSON.stringify([skus.map(({ id, price }) => [id, price]), ofStores]);
}

function leaveMade(job: PlannedJob): Question {
  const last = areBeingMade(job) ? '正在制作的一张会先做完，其余的不再制作。' : '';
  const content = areMadeHere(job)
    ? last + PAID_IMAGES_STAY
    : '做图程序已经开始制作。改用商品照片后，它做好的图片不会再放进商品。';
  return { ...LEAVE_MADE, content };
}

function leaveOut({ working, spent_cny }: OneclickSet, made: number, isSimulated: boolean): Question {
  const spent = isSimulated ? '' : `，已花的 ${yuanText(spent_cny)}不会退回`;
  const standing = working ? '一键主图还在制作' : unlistedText(made);
  const last = working ? '手上的几张会先做完，其余的不再制作。' : '';
  return {
    title: '不用一键主图？',
    content: `${standing}。继续以后就不能再放进去${spent}。${last}`,
    okText: '不用，继续',
    cancelText: '去看图片',
    leadsAway: true,
  };
}

function createAgain(draft: Draft) {
  return {
    title: '再次创建商品记录？',
    content: `结果未知：商品记录可能已经创建。请先在飞书商品表里查找 ${productCode(draft)}，确认没有这条记录再继续。`,
    okText: '没有，继续创建',
    cancelText: '返回',
  };
}
