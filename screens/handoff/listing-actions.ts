import { type Draft, storeOptions } from '../../contract/drafts.ts';
import type { Qualification } from '../../contract/preparation.ts';
import { productCode } from '../../contract/product-codes.ts';
import type { ExecutionPolicy } from '../../contract/product-plan.ts';
import { createListing } from '../builder/create-and-start.ts';
import { type DraftEditor, KEEP_AS_TASK } from '../builder/draft-editor/index.ts';
import { pickImages } from '../builder/pick-images.ts';
import type { Ask } from '../kit/actions/index.ts';
import type { Navigate, PlanHandoff } from '../kit/navigate.ts';
import type { ActionContent, OpenProduct, PlannedJob, ProductCommand } from '../plan/open-product/index.ts';
import { obstacleOf } from './obstacles.ts';

/** What the seller can have done on the page. The page shows how it ended; nothing here throws. */
export interface ListingActions extends Record<Exclude<StepAction, 'answer'>, () => Promise<void>> {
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

interface Services {
  editor: DraftEditor;
  product: OpenProduct;
  ask: Ask;
  navigate: Navigate;
  /** The plan that the page shows now. */
  handoff(): PlanHandoff;
}

/** The actions that settle a step, with their names on the buttons. */
export const ACTIONS = {
  verify: '核对店铺要求',
  answer: '自己确认',
  certificate: '添加资质图片',
  prepare: '准备内容',
  prices: '确认价格',
  own: '改用自己的图',
} as const;

export type StepAction = keyof typeof ACTIONS;

const PLACE = 'listing';
/** Has an outcome only when the last commit was refused. Then there is no record that the seller has to look for. */
const REFUSED = 'listing.refused';

export function createListingActions({ editor, product, ask, navigate, handoff }: Services): ListingActions {
  let wasSent = false;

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

  /** Fails when the seller sees another plan than the product has now. To go on with that one could publish it. */
  async function readAdopted(): Promise<PlannedJob> {
    await product.read();
    const { job, readFailure } = product.state();
    if (!job || readFailure) throw new Error(readFailure || '商品方案没有读取成功，请稍后重试');
    const { draft } = editor.state();
    const obstacle = draft && obstacleOf(job, draft, handoff());
    if (obstacle) throw new Error(obstacle.text);
    return job;
  }

  /** Sends an action on the product. Fails when it has failed. */
  async function send<T extends ProductCommand>(type: T, content: ActionContent<T>): Promise<void> {
    const { work } = product.state();
    if (work) throw new Error(`${work.label}，请等它完成`);
    const answer = await product.act(type, content, { place: PLACE });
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
  }

  function isInDoubt({ commit_started }: PlannedJob, draft: Draft): boolean {
    return commit_started === true && draft.state === 'editing' && !product.state().outcomes[REFUSED];
  }

  async function create(take: () => Promise<void>): Promise<void> {
    const { job } = product.state();
    const { draft } = editor.state();
    if (job && draft && isInDoubt(job, draft) && !(await ask(createAgain(draft)))) return;
    wasSent = false;
    await take();
    await product.read();
    const { message } = editor.state();
    // While an earlier commit is still awaited, a new one is refused, too.
    if (wasSent && message?.kind === 'error' && !product.state().job?.in_work)
      product.tell(REFUSED, { kind: 'error', text: message.text });
  }

  return {
    verify: () => onProduct(ACTIONS.verify, () => send('sop.preparation_verify_store', {})),
    answer: qualification =>
      onProduct(ACTIONS.answer, async ({ form }) => {
        await send('sop.preparation_save', { data: { qualification } });
        const options_confirmation = { selection: storeOptions(form) };
        await send('sop.preparation_confirm', { options_confirmation, basics_only: true });
      }),
    certificate: () => pickImages(editor, { category: 'qualification' }),
    prepare: () => onProduct(ACTIONS.prepare, () => send('sop.preparation_plan_continue', {})),
    prices: () =>
      onProduct(ACTIONS.prices, async (_, { preparation: { pricing, matrix } }) => {
        if (!matrix && pricing?.mode === 'direct') return send('sop.preparation_sku_confirm', {});
        await send('sop.preparation_confirm', {});
        await send('sop.preparation_sku_produce', {});
      }),
    own: () =>
      onProduct(ACTIONS.own, async (_, { preparation }) => {
        const { adopted } = preparation.operation_plan ?? {};
        const execution_policy: ExecutionPolicy = {
          ...adopted?.execution_policy,
          ai_image_generation: false,
        };
        await send('sop.preparation_listing_prepare', { execution_policy });
        // It is a new version of the plan.
        const { id } = product.state().job?.preparation.operation_plan?.adopted_version ?? {};
        if (id && editor.isPageOpen()) await navigate('builder', { ...handoff(), frozen_version_id: id });
      }),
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

function createAgain(draft: Draft) {
  return {
    title: '再次创建商品记录？',
    content: `上次创建没有收到结果，商品可能已经存在。请先在飞书商品表里查找 ${productCode(draft)}，确认没有这条记录再继续。`,
    okText: '没有，继续创建',
    cancelText: '返回',
  };
}
