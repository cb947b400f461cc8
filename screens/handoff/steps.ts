import type { Draft } from '../../contract/drafts.ts';
import { TITLE_LENGTH } from '../../contract/listing-text-limits.ts';
import type { ProductionRequest } from '../../contract/orders.ts';
import type { PlanPage } from '../../contract/pages.ts';
import type { ReadinessIssue } from '../../contract/preparation.ts';
import type { CheckIssue, IssueTarget } from '../../contract/readiness/index.ts';
import { SKU_FAULTS } from '../../contract/readiness/skus.ts';
import { hasOwnPrices } from '../../contract/sku-matrix.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { photoStep } from '../plan/photos/product-photos.ts';
import { missingImages } from '../plan/plan-editor/listing-progress.ts';
import { isAdoptionOutdated } from '../plan/plan-editor/shown-plan.ts';
import type { StepAction } from './listing-actions.ts';

/** What has to be done before the listing of an adopted plan can be published, in the order in which the seller does it. */
export interface ListingStep {
  key: StepKey;
  name: string;
  /**
   * "later" can't begin before an earlier one is done. "working" goes on without the seller. "warned" doesn't stop the
   * publication.
   */
  state: 'done' | 'open' | 'working' | 'later' | 'warned';
  /** What is missing, or what happens next. */
  text: string;
  /** More of the same, each in a line. */
  lines?: string[];
  /** What settles it. */
  ways?: readonly WayOut[];
  /** The fields that are missing. */
  hints?: CheckIssue[];
}

export type StepKey = 'fields' | 'store' | 'content' | 'images' | 'review';

/** An action of this page, or the section of the plan where the seller goes on. */
export type WayOut = StepAction | Exclude<PlanPage, 'plan-check'> | 'photos' | 'adopt';

/** The fields of a product's issues, by the step that settles them. All others are fields that the seller fills in. */
const STEP_FIELDS: [fields: RegExp, step: StepKey][] = [
  [/^(options|qualification)$/, 'store'],
  [/^(pricing|matrix|title|skus)$/, 'content'],
  [/^(images|main|detail)$|\.image$/, 'images'],
];

/** Where the page shows a field of the draft. */
const PLACES: [field: RegExp, place: IssueTarget][] = [
  [/^store_id$/, 'target'],
  [/^(category|attributes)$/, 'category'],
  [/^skus/, 'sku'],
];

const NAMES_SHOWN = 4;
const CONTENT = { key: 'content', name: '标题与SKU' } as const;
const IMAGES = { key: 'images', name: '商品图片' } as const;

interface Product {
  job: PlannedJob;
  draft: Draft;
  /** What the page itself and the formal check have found in the draft. */
  hints: CheckIssue[];
}

type Found = Product & { issues: ReadinessIssue[] };

export function listingSteps(product: Product): ListingStep[] {
  const { job } = product;
  const found = Map.groupBy(job.preparation.issues ?? [], issue => stepOf(issue, product));
  const issuesOf = (step: StepKey): Found => ({ ...product, issues: found.get(step) ?? [] });
  const fields = fieldStep(issuesOf('fields'));
  const store = storeStep(issuesOf('store'));
  const isWaiting = fields.state !== 'done' || store.state !== 'done';
  const ofImages = issuesOf('images');
  const content = contentStep(issuesOf('content'), isWaiting);
  const images = imageStep(ofImages, content.state !== 'done' || isWaiting);
  const isPreparedNext = content.ways?.includes('prepare');
  const photos = isPreparedNext || ofImages.issues.length > 0 ? photosFirst(job) : undefined;
  if (!photos) return [fields, store, content, orOwnImages(job, images)];
  const later = { ...CONTENT, state: 'later', text: '照片处理好后，确认售价并准备内容' } as const;
  return [fields, store, isPreparedNext ? later : content, orOwnImages(job, photos)];
}

/** As long as nobody makes the images, the seller can use their own. */
function orOwnImages(job: PlannedJob, step: ListingStep): ListingStep {
  const order = imageOrder(job);
  const isMade = order?.state === 'claimed' && order.progress?.status !== 'failed';
  if (step.state === 'done' || isMade || hasOwnImages(job)) return step;
  return { ...step, ways: [...(step.ways ?? []), 'own'] };
}

/** What the seller settles in the plan. Until then, the images can't be ordered, and nothing else is prepared either. */
function photosFirst(job: PlannedJob): ListingStep | undefined {
  if (isOpen(imageOrder(job))) return undefined;
  const step = { ...IMAGES, state: 'open' } as const;
  const text = photoStep(job);
  if (text) return { ...step, text, ways: ['photos'] };
  if (!isAdoptionOutdated(job.preparation.operation_plan ?? {})) return undefined;
  return { ...step, text: '采用后照片或资料有改动，请重新采用方案', ways: ['adopt'] };
}

function stepOf({ field }: ReadinessIssue, { job, draft }: Product): StepKey {
  // Without a SKU, there is nothing to make yet.
  if (field === 'skus' && !draft.form.skus?.length) return 'fields';
  if (field.endsWith('.price') && !hasOwnPrices(job.preparation)) return 'content';
  return STEP_FIELDS.find(([fields]) => fields.test(field))?.[1] ?? 'fields';
}

/** Whether the draft has the images that the seller has added. Otherwise they are made as the plan says. */
export function hasOwnImages({ preparation }: PlannedJob): boolean {
  return preparation.operation_plan?.adopted?.execution_policy?.ai_image_generation === false;
}

function fieldStep({ job, draft, hints, issues }: Found): ListingStep {
  const step = { key: 'fields', name: '店铺与规格' } as const;
  // Calculated prices come with the content.
  const isLater = (hint: CheckIssue) =>
    isAboutImages(hint) || (!hasOwnPrices(job.preparation) && hint.message.endsWith(SKU_FAULTS.price));
  const missing = hints.filter(hint => isFault(hint) && hint.target !== 'formal' && !isLater(hint));
  // The product was read before the last edit.
  const others = job.revision === draft.revision ? issues : [];
  const ofPlan = others.filter(({ field }) => !PLACES.some(([known]) => known.test(field)));
  if (ofPlan.length > 0) return { ...step, state: 'open', text: textOf(ofPlan), ways: ['plan-basic'] };
  // The page finds almost all of them itself, while the seller types.
  if (missing.length === 0) missing.push(...others.map(issue => hintOf(issue, draft)));
  if (missing.length === 0) return { ...step, state: 'done', text: '已填写' };
  const wrong = missing.filter(isFilledWrongly);
  const empty = missing.filter(hint => !wrong.includes(hint));
  const text = empty.length > 0 ? namesOf(empty) : '请修改：';
  return { ...step, state: 'open', text, lines: wrong.map(({ message }) => message), hints: missing };
}

/** The field isn't empty, so its name alone tells nothing. The table of the SKUs marks its own cells. */
function isFilledWrongly({ target, message }: CheckIssue): boolean {
  return target !== 'sku' && !/没有(填写|选择)$/.test(message);
}

export function isDone({ state }: ListingStep): boolean {
  return state === 'done';
}

export function isFault({ kind }: CheckIssue): boolean {
  return kind === '缺失' || kind === '冲突';
}

export function isAboutImages({ target, message }: CheckIssue): boolean {
  return target === 'materials' || message.endsWith(SKU_FAULTS.image);
}

/** A message begins with the name of its field. */
function namesOf(hints: CheckIssue[]): string {
  const names = [...new Set(hints.map(({ message }) => message.split('：')[0]))];
  const more = names.length > NAMES_SHOWN ? `等 ${names.length} 处` : '';
  return `还没有填好：${names.slice(0, NAMES_SHOWN).join('、')}${more}`;
}

function hintOf({ field, message }: ReadinessIssue, { form }: Draft): CheckIssue {
  const [, index = ''] = /^skus\.(\d+)\./.exec(field) ?? [];
  const target = PLACES.find(([known]) => known.test(field))?.[1] ?? 'sku';
  return { kind: '缺失', target, message, sku_id: form.skus?.[Number(index)]?.id };
}

function storeStep({ job, draft, issues }: Found): ListingStep {
  const step = { key: 'store', name: '店铺要求' } as const;
  const { store_id, category3, spec1 } = draft.form;
  const { preparation } = job;
  if (issues.length === 0) return { ...step, state: 'done', text: '类目、规格和资质都符合' };
  if (!store_id || !category3 || !spec1)
    return { ...step, state: 'later', text: '选好店铺、类目和规格名称后核对' };
  const needsCertificate = preparation.qualification?.status === 'required';
  if (needsCertificate && issues.every(({ message }) => message.includes('资质图片')))
    return {
      ...step,
      state: 'open',
      text: '这个类目需要资质，请添加资质图片',
      ways: ['certificate', 'answer'],
    };
  const { store_verification_attempt: attempt, platform_qualification: found } = preparation;
  if (!attempt)
    return { ...step, state: 'open', text: '到店铺后台核对类目、规格和资质要求', ways: ['verify'] };
  const demand = found?.status === 'blocked' ? found.issues.join('；') : '';
  const text = demand || attempt.error || '店铺、类目或规格有改动，请重新核对';
  // What the store's own page demands can't be answered otherwise.
  return {
    ...step,
    state: 'open',
    text,
    ways: demand || attempt.matched ? ['verify'] : ['verify', 'answer'],
  };
}

function contentStep({ job, draft, issues }: Found, isWaiting: boolean): ListingStep {
  const step = CONTENT;
  const { pricing, matrix, requests = {} } = job.preparation;
  if (issues.length === 0) return { ...step, state: 'done', text: '已准备好，售价已确认' };
  const length = [...(draft.form.title ?? '').trim()].length;
  if (length !== TITLE_LENGTH)
    return {
      ...step,
      state: 'open',
      text: `标题要写满${TITLE_LENGTH}字，现在是 ${length} 字`,
      ways: ['plan-copy'],
    };
  const ofSource = issues.filter(({ field }) => field === 'matrix' || field === 'pricing');
  // Without a source table, preparing the listing confirms the seller's own prices.
  if ((matrix || pricing?.mode === 'source_plus') && ofSource.length > 0)
    return { ...step, state: 'open', text: textOf(ofSource), ways: ['plan-basic'] };
  if (isWaiting) return { ...step, state: 'later', text: '前两步完成后，确认售价并准备内容' };
  const wereAccepted = Object.values(requests).some(
    ({ module, receipt_id }) => module === 'skus' && receipt_id,
  );
  if (wereAccepted && issues.every(({ field }) => field === 'skus')) {
    const text = '价格、库存或编码有改动，请核对后确认';
    const lines = hasOwnPrices(job.preparation)
      ? []
      : ['售价按计价方式重新算出；有变化的SKU，单店价格恢复默认'];
    return { ...step, state: 'open', text, lines, ways: ['prices'] };
  }
  return { ...step, state: 'open', text: '确认现在的售价，并按方案准备标题、SKU和图片', ways: ['prepare'] };
}

function imageStep({ job, draft, hints, issues }: Found, isWaiting: boolean): ListingStep {
  const step = IMAGES;
  const { preparation } = job;
  const { image_layers: layers, listing_handoff: handoff } = preparation;
  const made = draft.assets.filter(({ category }) => category !== 'unused' && category !== 'qualification');
  if (issues.length === 0 && handoff?.ready && !handoff.publish_ready && handoff.reason)
    return { ...step, state: 'open', text: handoff.reason, ways: ['plan-images'] };
  if (issues.length === 0) return { ...step, state: 'done', text: `${made.length} 张图片已就绪` };
  if (hasOwnImages(job)) {
    const text = `按方案使用你自己的图片，还缺：${missingImages(issues)}`;
    return {
      ...step,
      state: 'open',
      text,
      hints: hints.filter(hint => isFault(hint) && isAboutImages(hint)),
    };
  }
  if (layers?.plan.count === 0)
    return { ...step, state: 'open', text: '方案里没有规划图片，请使用自己的图片' };
  const count = layers?.plan.count ?? 0;
  const order = imageOrder(job);
  if (isOpen(order)) return { ...step, ...orderProgress(order, count) };
  if (isWaiting) {
    const orKeep = made.length > 0 ? `；也可以改用现有的 ${made.length} 张` : '';
    return { ...step, state: 'later', text: `准备内容时安排制作 ${count} 张图片${orKeep}` };
  }
  const text = order ? '商品或图片有改动，需要重新安排图片' : `还没有安排制作 ${count} 张图片`;
  return { ...step, state: 'open', text, ways: ['prepare'] };
}

/** The order for the images of the adopted plan. */
export function imageOrder({ preparation }: PlannedJob): ProductionRequest | undefined {
  const { operation_plan: plan, requests = {} } = preparation;
  return requests[plan?.image_request_id ?? ''];
}

function isOpen(order: ProductionRequest | undefined): order is ProductionRequest {
  return order?.state === 'pending' || order?.state === 'claimed';
}

/** Images are made by whoever takes the order. */
function orderProgress(
  { state, progress }: ProductionRequest,
  count: number,
): Omit<ListingStep, 'key' | 'name'> {
  const ways = ['plan-images'] as const;
  if (state === 'pending')
    return {
      state: 'working',
      text: `等制图方接单，共 ${count} 张图片`,
      ways,
    };
  if (progress?.status === 'failed')
    return { state: 'open', text: `制图方没有完成：${progress.evidence}`, ways };
  if (progress?.status === 'manual_review') return { state: 'open', text: '图片已做好，等你逐张验收', ways };
  return { state: 'working', text: `制图方正在制作 ${count} 张图片，完成后自动放入商品`, ways };
}

function textOf(issues: ReadinessIssue[]): string {
  return [...new Set(issues.map(({ message }) => message))].join('；');
}
