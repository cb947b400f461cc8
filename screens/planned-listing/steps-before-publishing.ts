import { TITLE_LENGTH } from '../../contract/limits.ts';
import { categoryNames, type Draft } from '../../contract/listings/drafts.ts';
import type { PlanPage } from '../../contract/pages.ts';
import type { ReadinessIssue } from '../../contract/products/preparation.ts';
import {
  builderCheckHints,
  type CheckIssue,
  type IssueTarget,
  isFault,
  ListingCheckSections,
} from '../../contract/readiness/index.ts';
import { SKU_FAULTS } from '../../contract/readiness/skus.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { hasOwnPrices } from '../../contract/skus/skus-from-tables.ts';
import { type StoreRecord, storeName } from '../../contract/stores.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import type { EditorState } from '../builder/draft-editor/index.ts';
import { withPublishDay } from '../builder/usual-stores-and-day.ts';
import { userErrorText } from '../kit/error-text.ts';
import type { ImageProgress } from '../plan/image-progress.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { imageStep, isAboutImages, orOwnImages, photosFirst } from './images-step.ts';
import type { StepAction } from './prepare-and-publish.ts';

/** What has to be done before the listing of an adopted plan can be published, in the order in which the seller does it. */
export interface ListingStep {
  key: StepKey;
  name: string;
  /**
   * "open" needs the seller. "next" is done when they have the content prepared. "later" can't begin before an earlier one
   * is done. "working" goes on without the seller. "warned" doesn't stop the publication.
   */
  state: 'done' | 'open' | 'next' | 'working' | 'later' | 'warned';
  /** How far it is, in a few words. */
  text: string;
  /** The same as a tag, where that says more than that something is missing. */
  tag?: Pick<ImageProgress, 'tag' | 'tone'>;
  /** What the seller should know to settle it, in a sentence. */
  need?: string;
  /** How the content is prepared next. An open step can have one, too: what has failed is tried again. */
  task?: PreparingTask;
  /** What else settles it. */
  ways?: readonly WayOut[];
  /** The fields that are missing. */
  hints?: CheckIssue[];
}

export type StepKey = 'fields' | 'store' | 'content' | 'images' | 'review';

/**
 * What preparing the content consists of: the store's demands are looked up, the seller's prices are confirmed with all that
 * the plan has, or the prices alone are.
 */
export type PreparingTask = 'verify' | 'prepare' | 'prices';

/** An action of this page, or the section of the plan where the seller goes on. */
export type WayOut = StepAction | Exclude<PlanPage, 'plan-check'> | 'photos' | 'adopt' | 'make';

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

interface Product {
  job: PlannedJob;
  draft: Draft;
  /** Null until they have been read. */
  stores?: StoreRecord[] | null;
  /** What the page itself and the formal check have found in the draft. */
  hints: CheckIssue[];
}

export type Found = Product & { issues: ReadinessIssue[] };

/** What the page itself and the last check have found in the draft. */
export function hintsOf(
  draft: Draft,
  state: Pick<EditorState, 'stores' | 'check' | 'checkCurrent' | 'attributeState'>,
): CheckIssue[] {
  const { stores, check } = state;
  const shown = withPublishDay(draft);
  return builderCheckHints(shown, ListingCheckSections(shown, stores ?? [], state), check, state);
}

export function listingSteps(product: Product): ListingStep[] {
  const { job } = product;
  const found = Map.groupBy(job.preparation.issues ?? [], issue => stepOf(issue, product));
  const issuesOf = (step: StepKey): Found => ({ ...product, issues: found.get(step) ?? [] });
  const fields = fieldStep(issuesOf('fields'));
  const store = storeStep(issuesOf('store'));
  const ofImages = issuesOf('images');
  const content = contentStep(issuesOf('content'), fields.state === 'open' || store.state === 'open');
  const images = imageStep(ofImages);
  const photos = content.state === 'next' || ofImages.issues.length > 0 ? photosFirst(job) : undefined;
  if (!photos) return [fields, store, content, orOwnImages(job, images)];
  const later = { ...CONTENT, state: 'later', text: '选好照片后准备' } as const;
  return [fields, store, content.state === 'next' ? later : content, orOwnImages(job, photos)];
}

/** The first step that needs the seller, or that can be prepared now. */
export function nextStep(steps: ListingStep[]): ListingStep | undefined {
  return steps.find(({ state }) => state === 'open' || state === 'next');
}

function stepOf({ field }: ReadinessIssue, { job, draft }: Product): StepKey {
  // Without a SKU, there is nothing to make yet.
  if (field === 'skus' && !draft.form.skus?.length) return 'fields';
  if (field.endsWith('.price') && !hasOwnPrices(job.preparation)) return 'content';
  return STEP_FIELDS.find(([fields]) => fields.test(field))?.[1] ?? 'fields';
}

function fieldStep({ job, draft, hints, issues }: Found): ListingStep {
  const step = { key: 'fields', name: '店铺与规格' } as const;
  // Calculated prices come with the content.
  const isAboutPrice = ({ message }: CheckIssue) =>
    [SKU_FAULTS.noPrice, SKU_FAULTS.price].some(fault => message.endsWith(fault));
  const isLater = (hint: CheckIssue) =>
    isAboutImages(hint) || (!hasOwnPrices(job.preparation) && isAboutPrice(hint));
  const missing = hints.filter(hint => isFault(hint) && hint.target !== 'formal' && !isLater(hint));
  // The product was read before the last edit. One that isn't saved yet has no revision of its own.
  const isChosen = ({ field }: ReadinessIssue) => field === 'store_id' && Boolean(draft.form.store_id);
  const others = job.revision === draft.revision ? issues.filter(issue => !isChosen(issue)) : [];
  const ofPlan = others.filter(({ field }) => !PLACES.some(([known]) => known.test(field)));
  if (ofPlan.length > 0)
    return { ...step, state: 'open', text: '资料待补齐', need: textOf(ofPlan), ways: ['plan-basic'] };
  // The page finds almost all of them itself, while the seller types.
  if (missing.length === 0) missing.push(...others.map(issue => hintOf(issue, draft)));
  if (missing.length === 0) return { ...step, state: 'done', text: '已填写' };
  const wrong = missing.filter(isFilledWrongly);
  const empty = missing.filter(hint => !wrong.includes(hint));
  const need = empty.length > 0 ? namesOf(empty) : wrong.map(({ message }) => message).join('；');
  // The button leads to what the sentence names.
  return { ...step, state: 'open', text: `还差 ${missing.length} 处`, need, hints: [...empty, ...wrong] };
}

/** The field isn't empty, so its name alone tells nothing. The table of the SKUs marks its own cells. */
function isFilledWrongly({ target, message }: CheckIssue): boolean {
  return target !== 'sku' && !/没有(填写|选择)(（.*要求）)?$/.test(message);
}

export function isDone({ state }: ListingStep): boolean {
  return state === 'done';
}

/** A message begins with the name of its field, and may end with the store that demands it. */
function namesOf(hints: CheckIssue[]): string {
  const names = [...new Set(hints.map(({ message }) => message.split('：')[0]))];
  const more = names.length > NAMES_SHOWN ? `等 ${names.length} 处` : '';
  const [by = '', ...others] = new Set(hints.map(({ message }) => /（.*要求）$/.exec(message)?.[0] ?? ''));
  return `还没有填好：${names.slice(0, NAMES_SHOWN).join('、')}${more}${others.length > 0 ? '' : by}`;
}

function hintOf({ field, message }: ReadinessIssue, { form }: Draft): CheckIssue {
  const [, index = ''] = /^skus\.(\d+)\./.exec(field) ?? [];
  const target = PLACES.find(([known]) => known.test(field))?.[1] ?? 'sku';
  return { kind: '缺失', target, message: sellerText(message), sku_id: form.skus?.[Number(index)]?.id };
}

function storeStep({ job, draft, stores, issues }: Found): ListingStep {
  const step = { key: 'store', name: '店铺要求' } as const;
  const { store_id, category3, spec1 } = draft.form;
  const {
    qualification,
    store_verification_attempt: attempt,
    platform_qualification: found,
  } = job.preparation;
  if (issues.length === 0) return { ...step, state: 'done', text: '都符合' };
  if (!store_id || !category3 || !spec1) return { ...step, state: 'later', text: '准备时核对' };
  const store = stores?.find(({ record_id }) => record_id === store_id);
  const name = store ? `“${storeName(store)}”` : '店铺';
  const needsCertificate = qualification?.status === 'required';
  if (needsCertificate && issues.every(({ message }) => message.includes('资质图片')))
    return {
      ...step,
      state: 'open',
      text: '还差资质图片',
      need: `${name}要“${qualification.source || '资质'}”`,
      ways: ['certificate', 'answer'],
    };
  const next = { ...step, state: 'next', task: 'verify' } as const;
  if (!attempt) return { ...next, text: '准备时核对' };
  const isOfNow =
    found?.store_id === store_id &&
    categoryNames(draft.form).every((part, at) => part === found.category[at]);
  const demand = found?.status === 'blocked' ? found.issues.join('；') : '';
  const wasRead = attempt.matched && found?.status !== 'untrusted';
  if (!isOfNow || (!demand && wasRead)) return { ...next, text: '有改动，准备时核对' };
  // What the store's own page demands can't be answered otherwise.
  if (demand) return { ...next, state: 'open', text: '资质待补齐', need: demand };
  if (attempt.matched)
    return {
      ...next,
      state: 'open',
      text: '没能读全后台',
      need: `没能读全${name}的资质要求`,
      ways: ['answer'],
    };
  // It was only read, so that nothing is in doubt.
  const reason = leavesDoubt(attempt.error) ? '' : `：${userErrorText(attempt.error)}`;
  const need = `没能读到${name}的后台${reason}`;
  return { ...next, state: 'open', text: '没能读到后台', need, ways: ['answer'] };
}

function contentStep({ job, draft, issues }: Found, isWaiting: boolean): ListingStep {
  const step = CONTENT;
  const { pricing, matrix, requests = {} } = job.preparation;
  if (issues.length === 0) return { ...step, state: 'done', text: '售价已确认' };
  const length = [...(draft.form.title ?? '').trim()].length;
  if (length !== TITLE_LENGTH) {
    const need = `标题要正好 ${TITLE_LENGTH} 个字，现在有 ${length} 个`;
    return { ...step, state: 'open', text: '标题待修改', need, ways: ['plan-copy'] };
  }
  const ofSource = issues.filter(({ field }) => field === 'matrix' || field === 'pricing');
  // Without a source table, preparing the listing confirms the seller's own prices.
  if ((matrix || pricing?.mode === 'source_plus') && ofSource.length > 0)
    return { ...step, state: 'open', text: '计价待处理', need: textOf(ofSource), ways: ['plan-basic'] };
  if (isWaiting) return { ...step, state: 'later', text: '补好后准备' };
  const wereAccepted = Object.values(requests).some(
    ({ module, receipt_id }) => module === 'skus' && receipt_id,
  );
  if (wereAccepted && issues.every(({ field }) => field === 'skus'))
    return { ...step, state: 'next', text: '有改动，准备时确认', task: 'prices' };
  return { ...step, state: 'next', text: '准备时确认售价', task: 'prepare' };
}

function textOf(issues: ReadinessIssue[]): string {
  return [...new Set(issues.map(({ message }) => sellerText(message)))].join('；');
}
