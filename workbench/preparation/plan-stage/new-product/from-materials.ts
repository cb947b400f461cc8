/*
 * Builds a product from a request's text, an optional filled template and photos, and can resume
 * when an earlier try broke off. The input is read before the product is created; fillProduct then
 * stores files, saves the form with its facts, and ends with finishStart. The mark plan_source is
 * set in that last step, so a product without it is filled again from the beginning, and one that
 * has it is just shown. Template, files and marks are linked through the digests of their
 * contents.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../../contract/listings/drafts.ts';
import { asList, asText, isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { ProductReference } from '../../../../contract/products/marketplace-product.ts';
import {
  DIRECTION_SECTIONS,
  type PlanSource,
  type PreparationRecord,
  type ProductData,
  type ProductDirections,
  type ProductFact,
  type TemplatePhotos,
} from '../../../../contract/products/preparation.ts';
import type { ProductTemplate } from '../../../../contract/products/template.ts';
import type { DecidedPricing } from '../../../../contract/skus/skus-from-tables.ts';
import { fileDigests } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { createProduct } from '../../create-product.ts';
import { viewProduct } from '../../product-view.ts';
import type { ProductJob } from '../../record.ts';
import { saveProduct } from '../../save/index.ts';
import { nextStep, type Services, takeTurn, type Work } from '../../work.ts';
import { directionOf } from '../usual-direction.ts';
import { addFiles, finishStart, isStarted, photoPaths } from './finish-start.ts';
import type { ImageStart } from './image-plan.ts';
import { extractLabeledMaterialFacts } from './labeled-facts.ts';
import { bindPhotos, keepTemplate, readTemplate, skuOfRow, type UploadedTemplate } from './template.ts';

/**
 * Counted with string length: a section of 4000 passes, one of 4001 is refused.
 */
const LONGEST_DIRECTION = 4000;
const TEMPLATE = '商品资料模板';

/** Creates a product from what the seller has written, a filled template and photos. */
export async function startFromMaterials(
  services: Services,
  body: Payload,
  images: ImageStart | undefined,
): Promise<ProductView> {
  // The template and the directions are read before createProduct, so input that is refused here
  // leaves no empty product behind.
  const uploaded = isGiven(body.template_file) ? await readTemplate(services, body.template_file) : undefined;
  const directions = readDirections(body.directions);
  // A typed name goes before the template's. With neither, the name is an empty string and factsOf
  // leaves out the product name fact.
  const name = (asText(body.name).trim() || uploaded?.template.name || '').trim();
  const { external_request_id } = body;
  const { id } = await createProduct(services, { name, source: '用户提供资料', external_request_id });
  const start = (work: Work) => fillProduct(work, services, { name, uploaded, directions, images });
  return takeTurn(services, id, body, start, 'own');
}

interface Materials {
  name: string;
  uploaded?: UploadedTemplate;
  directions: ProductDirections;
  images?: ImageStart;
}

async function fillProduct(
  work: Work,
  services: Services,
  { name, uploaded, directions, images }: Materials,
): Promise<ProductView> {
  const { job, draft, body } = work;
  const template = uploaded?.template;
  if (isStarted(job.preparation)) {
    // A repeated request for a finished product gets it back as it is, including later edits. A
    // template with another digest is refused, since its contents would otherwise be dropped
    // silently. A request without a template passes.
    const stored = job.preparation.material_template?.source;
    if (template && template.source.sha256 !== stored?.sha256)
      throw refuse('本次请求已保存其他资料，请继续原任务；新商品使用新的请求');
    return viewProduct(services, job, draft);
  }
  const photos = photoPaths(body);
  const digests = await fileDigests(photos);
  // After a start that has failed, the seller may have changed the name or the files.
  const wanted = new Set([template?.source.sha256, ...digests]);
  job.preparation.attachments = job.preparation.attachments.filter(({ sha256 }) => wanted.has(sha256));
  // The template file has to be among the attachments before templateMarks runs, which looks it up
  // by digest. The photos have to be there too, as bindPhotos gets the same list.
  if (uploaded) await keepTemplate(work, services, uploaded);
  await addFiles(work, services, photos);

  const skus = template?.skus.map(sku => skuOfRow(job.id, sku)) ?? [];
  const materials = asText(body.materials);
  // Empty parts are filtered out first, so a template description without materials gets no
  // trailing line break.
  const description = [template?.description, materials].filter(Boolean).join('\n');
  const form: DraftForm = { ...draft.form, brand: template?.brand ?? '', description, skus };
  const data: ProductData = {
    facts: factsOf(body, name, template),
    direction: directionOf(body),
    workflow: { step: 1 },
  };
  // Prices count as confirmed when there is at least one SKU and each price is above zero. Prices
  // of 39.9 and 19.9 confirm it; an empty price becomes 0 and doesn't.
  const pricing: DecidedPricing = { mode: 'direct', confirmed: isPriced(skus), source: TEMPLATE };
  if (template) data.pricing = pricing;
  await nextStep(work, services, saveProduct, { form, data });

  const names = asList(body.reference_names).map(asText);
  // Names belong to digests by position, so reference_names must follow the order of
  // reference_paths. A missing name becomes an empty string.
  const uploads = digests.map((sha256, index) => ({ name: names[index] ?? '', sha256 }));
  const marks: Partial<PreparationRecord> = {
    name,
    ...(template && templateMarks(job, template, { names, uploads, skus })),
    ...referenceMarks(body),
    directions,
  };
  const pending = pendingOf(template, marks.material_template?.reference_warnings);
  // This mark makes isStarted true. It is handed over with the other marks for the final step, so
  // a start that breaks off earlier isn't taken for a complete one.
  const plan_source: PlanSource = template
    ? { kind: 'materials', origin: 'template', source: template.source, pending }
    : { kind: 'materials', pending };
  return nextStep(
    work,
    services,
    next => finishStart(next, services, { ...marks, plan_source }, images),
    body,
  );
}

function readDirections(directions: unknown = {}): ProductDirections {
  const isSection = ([key, section]: [string, unknown]) =>
    (DIRECTION_SECTIONS as readonly string[]).includes(key) &&
    isRecord(section) &&
    typeof section.enabled === 'boolean' &&
    typeof section.text === 'string' &&
    section.text.length <= LONGEST_DIRECTION;
  // One unknown key or malformed section refuses the whole object. Leaving directions out is
  // allowed and gives an empty object.
  if (!isRecord(directions) || !Object.entries(directions).every(isSection))
    throw refuse(`商品说明太长，每项最多 ${LONGEST_DIRECTION} 字`, 400);
  return structuredClone(directions);
}

/** Of several sources for the same field, what the seller has confirmed counts first, then the template. */
function factsOf(body: Payload, name: string, template?: ProductTemplate): ProductFact[] {
  const materials = asText(body.materials);
  // Entries without a field or value are dropped before they are numbered. A fact may bring its
  // own source, as that is spread over the default, but its status is set afterwards and is
  // confirmed whatever was sent.
  const confirmed = asList(body.confirmed_facts)
    .filter(isRecord)
    .filter(({ field, value }) => isFilled(field) && isFilled(value))
    .map(
      (fact, index): ProductFact => ({
        source: '用户提供',
        ...(fact as Pick<ProductFact, 'field' | 'value'>),
        id: asText(fact.id) || `confirmed-fact-${index}`,
        status: 'confirmed',
      }),
    );
  // Fields that are already known are removed from the weaker source. If the template says 材质 is
  // 高硼硅玻璃 and the text says 玻璃, the template's fact stays and the text's labeled one goes. The
  // full text is still kept as a fact of its own.
  const ofTemplate = without(template?.facts ?? [], confirmed);
  const labeled = without(extractLabeledMaterialFacts(materials), [...confirmed, ...ofTemplate]);
  const nameSource = asText(body.name).trim() ? '用户提供' : TEMPLATE;
  return [
    ...(name ? [fact('product-name', '商品名称', name, nameSource)] : []),
    ...confirmed,
    ...ofTemplate.map((entry, index) => ({ ...entry, id: `template-fact-${index}` })),
    ...labeled.map((entry, index) => ({ ...entry, id: `material-fact-${index}` })),
    ...(materials ? [fact('material-text', '商品资料', materials, '用户提供；按原文保留')] : []),
  ];
}

function without<Fact extends { field: string }>(facts: Fact[], known: { field: string }[]): Fact[] {
  // Field names are compared without surrounding spaces. Repeats within the list that is filtered
  // stay; just matches with known fields are removed.
  const fields = new Set(known.map(({ field }) => field.trim()));
  return facts.filter(({ field }) => !fields.has(field.trim()));
}

function fact(id: string, field: string, value: string, source: string): ProductFact {
  return { id, field, value, source, status: 'confirmed' };
}

function isPriced(skus: DraftSku[]): boolean {
  // The length check is needed because every is true for an empty list, which would make a product
  // without SKUs count as priced.
  return skus.length > 0 && skus.every(({ price }) => Number(price) > 0);
}

function templateMarks(
  { preparation }: ProductJob,
  template: ProductTemplate,
  {
    names,
    uploads,
    skus,
  }: { names: string[]; uploads: { name: string; sha256: string }[]; skus: DraftSku[] },
): Pick<PreparationRecord, 'material_template'> {
  const { attachments } = preparation;
  const file = attachments.find(({ sha256 }) => sha256 === template.source.sha256);
  const { bindings, warnings } = bindPhotos(template, uploads, { attachments, rows: skus });
  const photos: TemplatePhotos = {
    attachment_id: file?.id,
    reference_names: names,
    reference_bindings: bindings,
    reference_warnings: warnings,
  };
  return { material_template: { ...template, ...photos } };
}

/**
 * Without a reference object no mark is added. With one, a strategy other than mirror becomes
 * optimized, and the status and mode are set after the copy so that the request can't choose them.
 */
function referenceMarks({ reference, reference_strategy }: Payload): Partial<PreparationRecord> {
  if (!isRecord(reference)) return {};
  return {
    product_reference: {
      ...(structuredClone(reference) as unknown as ProductReference),
      status: 'active',
      mode: 'active',
    },
    reference_strategy: reference_strategy === 'mirror' ? 'mirror' : 'optimized',
  };
}

/** What the seller still has to bring. */
function pendingOf(template: ProductTemplate | undefined, warnings: string[] = []): string[] {
  // Without a template the list is this one entry. With one it joins the issues of level pending,
  // the photo warnings and, if there are no rows, a note about SKUs.
  if (!template) return ['尚未提供可执行SKU规格与售价；可先审核商品方向和通用图片方案'];
  const issues = template.issues.filter(({ level }) => level === 'pending');
  return [
    ...issues.map(({ field, message }) => `${field}：${message}`),
    ...warnings,
    ...(template.skus.length === 0 ? ['未提供SKU，可先整理商品方向'] : []),
  ];
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}
