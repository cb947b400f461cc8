import { hasOneclickImages } from '../../contract/images/oneclick-adoption.ts';
import { specValueFault } from '../../contract/listings/emoji-and-length.ts';
import type { PlanPage } from '../../contract/pages.ts';
import type { PlanStage } from '../../contract/products/plan.ts';
import { repeatedSkus, SKU_FAULTS } from '../../contract/readiness/skus.ts';
import { skuLabel } from '../../contract/skus/shown-name.ts';
import { hasOwnPrices } from '../../contract/skus/skus-from-tables.ts';
import { missingAttributes } from './category-rules.ts';
import { planCompletion } from './completion.ts';
import { hasPlan } from './generate-plan.ts';
import { areMadeHere, type ImageProgress, imageProgress } from './image-progress.ts';
import { imageOrder, imageSource } from './image-source.ts';
import type { PlannedJob, UnsavedInput } from './open-product/index.ts';
import { mainPhotoStep } from './photos/skus-without-photo.ts';
import { shownPlan } from './plan-editor/shown-plan.ts';
import { TEXT_NAMES, WRITTEN } from './sections/texts/listing-text.ts';

/** A part of a plan that the seller completes. */
export interface PlanSection {
  page: PlanPage;
  label: string;
  stage: PlanStage;
  /** What the seller does next there. A complete section has none. */
  step?: string;
  /** When that is done which can't be done before. */
  later?: string;
}

/**
 * How far each part of a plan is. With texts that the seller has typed and not saved, it isn't complete. Attributes count as
 * they were typed: the next step saves them.
 */
export function planSections(job: PlannedJob, unsaved: UnsavedInput = {}): PlanSection[] {
  const { basic, copy, image, issues } = planCompletion(job);
  // There is one for each section that isn't complete, in the same order.
  const steps = [...issues];
  // The main images are there already, and the others aren't.
  const isBegun = image === '未开始' && hasOneclickImages(job.preparation);
  const all: Omit<PlanSection, 'step'>[] = [
    { page: 'plan-basic', label: '基础资料', stage: basic },
    { page: 'plan-copy', label: '商品文案', stage: copy },
    { page: 'plan-images', label: '商品图片', stage: isBegun ? '需要处理' : image },
  ];
  const source = imageSource(job);
  // Before the adoption, the listing doesn't have its photos yet.
  const usesPhotos = source === 'photos' && isUnderReview(job);
  // What no store takes. After the adoption, the listing's own page asks for it.
  const more: Partial<Record<PlanPage, string>> = {
    'plan-basic': attributeStep(job, unsaved) ?? priceStep(job),
    'plan-copy': skuTextStep(job),
  };
  const sections = all.map((section): PlanSection => {
    const step = section.stage === '已完成' ? undefined : steps.shift();
    const further = more[section.page];
    if (!step && further) return { ...section, stage: '需要处理', step: further };
    if (step && section.page === 'plan-basic') return { ...section, step: basicStep(job, further) ?? step };
    if (!step || section.page !== 'plan-images') return { ...section, step };
    const photos = mainPhotoStep(job);
    if (usesPhotos) return { ...section, stage: photos ? '需要处理' : '已完成', step: photos };
    const progress = source === 'made' && imageProgress(job);
    if (progress) return { ...section, ...stageOf(progress) };
    if (!photos && source === 'made' && imageOrder(job)?.state === 'stale')
      return { ...section, step: '商品资料有改动，图片要更新' };
    const isLater = !photos && image === '未开始' && hasPlan(job) && source === 'made';
    return isLater
      ? { ...section, later: areMadeHere(job) ? '下一步制作' : '采用方案后制作' }
      : { ...section, step: photos ?? step };
  });
  const step = unsavedTexts(unsaved);
  if (!step || copy !== '已完成') return sections;
  return sections.map(section =>
    section.page === 'plan-copy' ? { ...section, stage: '需要处理', step } : section,
  );
}

/** With a name, only SKUs are missing, and what the page marks before them. */
function basicStep({ form, preparation }: PlannedJob, further?: string): string | undefined {
  const hasOnlyName = preparation.name?.trim() && !form.skus?.length;
  return hasOnlyName ? (further ?? '请先添加SKU') : undefined;
}

function stageOf({ needsSeller, short }: ImageProgress): Pick<PlanSection, 'stage' | 'step'> {
  return needsSeller ? { stage: '需要处理', step: short } : { stage: '处理中' };
}

/** Which texts the seller has typed and not saved. Adopted now, the plan would lack them. */
export function unsavedTexts(unsaved: UnsavedInput): string | undefined {
  const names = WRITTEN.filter(skill => unsaved[skill] !== undefined).map(skill => TEXT_NAMES[skill]);
  return names.length > 0 ? `${names.join('、')}改过，还没有保存` : undefined;
}

function isUnderReview(job: PlannedJob): boolean {
  return hasPlan(job) && !shownPlan(job).isAdopted;
}

function attributeStep(job: PlannedJob, { attributes }: UnsavedInput): string | undefined {
  if (!isUnderReview(job)) return undefined;
  const { id, form } = job;
  const missing = missingAttributes(id, attributes ? { ...form, attributes: attributes.edited } : form);
  return missing.length > 0 ? `请先填写${missing.join('、')}` : undefined;
}

/**
 * Nobody can adopt a plan with two SKUs that look the same, or with texts that no store takes. Those come from a template: no
 * field takes them.
 */
export function skuTextStep(job: PlannedJob): string | undefined {
  const { skus = [] } = isUnderReview(job) ? job.form : {};
  const [repeated] = repeatedSkus(skus);
  if (repeated) return `“${skuLabel(repeated)}”${SKU_FAULTS.repeated}`;
  const faults = skus.map(({ value1, value2 }) => specValueFault(value1) || specValueFault(value2));
  const first = faults.find(Boolean);
  return first && `${faults.filter(fault => fault === first).length} 个SKU的${first}，请先修改`;
}

/** A listing can't be published without prices. Those that follow from a table are there later. */
export function priceStep({ form, preparation }: PlannedJob): string | undefined {
  const unpriced = form.skus?.filter(({ price }) => !price).length ?? 0;
  return unpriced > 0 && hasOwnPrices(preparation) ? `${unpriced} 个SKU缺售价，请先填写` : undefined;
}

/** Why the seller should stay in a section. Its page has the fields for it. */
export function missingOn(job: PlannedJob, sections: PlanSection[], page: PlanPage): string | undefined {
  // Images are made after the plan was adopted.
  if (page === 'plan-images') return undefined;
  const step = sections.find(section => section.page === page)?.step;
  return step ?? (page === 'plan-basic' ? mainPhotoStep(job) : undefined);
}
