import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../contract/images/planned-image.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';
import { lacksTarget, usualTarget } from '../../builder/usual-stores-and-day.ts';
import { toListing } from '../../kit/navigate.ts';
import { planCompletion } from '../completion.ts';
import { GENERATE, generatePlan, PLAN_PLACE } from '../generate-plan.ts';
import { areMadeHere } from '../image-progress.ts';
import { imageSource, policyFor } from '../image-source.ts';
import { areChosenInEditor, lacksMethod } from '../images/edit-planned-images.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import { planSections, skuTextStep } from '../steps-before-adoption.ts';
import { automaticSteps, stepsAfterAdoption } from './automatic-steps.ts';
import { type Editor, settled } from './editor.ts';
import { isAdoptionOutdated } from './shown-plan.ts';
import { saveRowId, unsavedStep } from './unsaved.ts';

/** Something that the seller can do next. */
export interface Step {
  label: string;
  /** It only opens the next page. */
  isOnward?: boolean;
  take(): unknown;
}

export interface Steps {
  /** What follows, for the seller. */
  hint: string;
  /** It brings the product nearer to the stores. */
  main: Step;
  second?: Step;
}

/**
 * The way from a product to its stores. Usually the seller goes on in the listing builder, with any number of stores. For a
 * single store, the plan can also do it all by itself: then more is settled before its adoption. The plan's page and the
 * plan editor have the same main button.
 */
export function nextSteps(editor: Editor): Steps {
  const { product, job, state, facts, navigate } = editor;
  const { plan, isAdopted, isOtherStrategy, record, policy } = facts;
  if (!plan)
    return {
      hint: isOtherStrategy ? '按现在的对标方式重新生成' : '生成后在这里核对并采用',
      main: { label: GENERATE, take: () => generatePlan(product, state.unsaved.instruction) },
    };
  if (job.state === 'bind_ready')
    return {
      hint: '已用来生成多个链接，在“多链接任务”里上架',
      main: { label: '查看上架任务', take: () => navigate('tasks') },
    };
  const { adopted_version: version } = record;
  if (isAdopted && version && !version.product_plan_only) return stepsAfterAdoption(editor);
  return policy.auto_task_generation && !isAdopted ? automaticSteps(editor) : listingSteps(editor);
}

/** The seller completes the listing in the listing builder. */
function listingSteps(editor: Editor): Steps {
  const { job, state, facts, navigate } = editor;
  if (job.runtime?.length)
    return {
      hint: '商品已有上架任务',
      main: { label: '查看上架任务', take: () => navigate('tasks') },
    };
  const open = planSections(job, state.unsaved).find(({ step }) => step);
  if (open && (!planCompletion(job).canCreateTask || skuTextStep(job)))
    return {
      hint: open.step ?? '',
      main: { label: '处理问题', take: () => navigate(open.page) },
    };
  const unsaved = unsavedStep(editor);
  if (unsaved) return unsaved;
  // Once the plan is adopted, only another one could settle it.
  if (!facts.isAdopted && imageSource(job) === 'made' && lacksMethod(job))
    return {
      hint: '有图片还没有画法，选好才能做图',
      main: { label: '选择图片', take: () => editor.open('images', saveRowId('marketing_image')) },
    };
  const { adopted_version: version } = facts.record;
  // The listing of the adopted plan can't go on while there is a newer one.
  const isCurrent = facts.isAdopted && !isAdoptionOutdated(facts.record);
  const hint = '下一页选店铺，确认后才发布';
  if (job.preparation.listing_handoff?.ready && isCurrent)
    return { hint, main: { label: '继续上架', take: () => openListing(editor, job) } };
  const take = () => adoptForListing(editor);
  if (facts.isAdopted && version?.freeze_mode === 'product_plan_only')
    return { hint: '商品在采用后有改动', main: { label: '重新采用', take } };
  const isLater = imageSource(job) === 'made' && !planCompletion(job).canComplete;
  if (!isLater) return { hint, main: { label: '采用方案，去上架', take } };
  const withoutImages = { label: '新建上架任务', take };
  // Somebody else makes the images while the seller completes the listing.
  if (facts.isAdopted || !canMakeImages(job)) return { hint, main: withoutImages };
  return {
    hint: '先做图片，再去上架',
    main: { label: '下一步：商品图片', isOnward: true, take: () => navigate('plan-images') },
    second: withoutImages,
  };
}

/** Whether the seller can have images made on their page. Those that were chosen in the plan editor are adopted first. */
function canMakeImages(job: PlannedJob): boolean {
  if (areChosenInEditor(job)) return false;
  return areMadeHere(job) && Boolean(plannedImages(job).images?.some(image => !isWaiting(image)));
}

const INTERRUPTED = {
  kind: 'warning',
  text: '采用中断了，方案还没有采用。资料都在，可以再试一次。',
} as const;

/** Adopts the plan without its stores. The seller chooses them for the listing, and adds what it still lacks. */
async function adoptForListing(opened: Editor): Promise<void> {
  const editor = settled(opened);
  const { product, job, facts } = editor;
  const unsaved = unsavedStep(editor);
  if (unsaved) return product.tell(PLAN_PLACE, { kind: 'warning', text: unsaved.hint });
  const { adopted_version: version } = facts.record;
  // Images can be ordered before the seller has seen the listing and its stores.
  const wasListed = version !== undefined && version.freeze_mode !== 'image_only';
  const lacksUsual = ({ form }: typeof job) => !wasListed && lacksTarget(form);
  if (lacksUsual(job)) {
    const usual = await usualTarget();
    // The seller may have chosen stores meanwhile.
    if (lacksUsual(settled(opened).job)) product.editForm(usual);
  }
  const source = imageSource(job);
  const options = { place: PLAN_PLACE, work: '正在采用方案' };
  // A listing that was begun before it had images goes on in the same way after a change.
  const isWhole =
    source !== 'photos' && planCompletion(job).canComplete && !facts.record.adopted_version?.listing_draft;
  // The product has all its images, and nobody has said who makes them.
  const needsNone = !facts.record.adopted && facts.policy.ai_image_generation === undefined;
  const prepare = () =>
    product.act(
      'sop.preparation_listing_prepare',
      // The photos are the listing's images from now on, whatever else could make some later.
      source === 'photos' ? { execution_policy: policyFor(source, facts.policy) } : {},
      options,
    );
  let view = isWhole
    ? await product.act(
        'sop.preparation_plan_adopt',
        {
          product_plan_only: true,
          defer_production: true,
          confirmed_rule_hits: [],
          ...(needsNone && { execution_policy: { ai_image_generation: false } }),
        },
        options,
      )
    : await prepare();
  // With other photos, the plan has to get new images. The seller completes the listing meanwhile.
  if (isWhole && view && !planCompletion(view).canComplete) view = await prepare();
  const adopted = view ?? adoptedMeanwhile(product, facts.record.adopted_version?.id);
  if (adopted) await openListing(editor, adopted);
}

/** After an interruption, the product was read again. That tells whether only the answer was lost. */
function adoptedMeanwhile(product: OpenProduct, before: string | undefined): JobView | undefined {
  const { job, readFailure, outcomes } = product.state();
  if (!job || readFailure || outcomes[PLAN_PLACE]?.kind !== 'warning') return undefined;
  const { adopted_version: version } = job.preparation.operation_plan ?? {};
  const isAdopted = version !== undefined && version.id !== before;
  product.tell(PLAN_PLACE, isAdopted ? null : INTERRUPTED);
  return isAdopted ? job : undefined;
}

async function openListing({ product, navigate }: Editor, job: JobView): Promise<void> {
  const { operation_plan: plan, listing_handoff: handoff } = job.preparation ?? {};
  if (!plan?.adopted_version?.id || !handoff?.ready) {
    const text = sellerText(handoff?.reason ?? '任务资料已变化，请重新核对');
    product.tell(PLAN_PLACE, { kind: 'error', text });
    return;
  }
  await navigate('builder', toListing(job));
}
