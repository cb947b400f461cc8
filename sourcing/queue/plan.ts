import { readFile } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Invoke } from '../../contract/commands/index.ts';
import {
  categoryNames,
  type DraftAttribute,
  type DraftForm,
  type DraftSku,
} from '../../contract/listings/drafts.ts';
import { DRAFT_GONE } from '../../contract/phrases.ts';
import type { PhotoRole } from '../../contract/products/attachments.ts';
import type { EntryPhoto } from '../../contract/products/entry.ts';
import { answersFromFacts, knownProperties } from '../../contract/products/known-properties.ts';
import type { JobView, ProductView } from '../../contract/products/listing-jobs.ts';
import {
  PICTURE_KINDS,
  type SourcingImage,
  type SourcingPreview,
  type TemplateRow,
} from '../../contract/sourcing/preview.ts';
import type { QueuedPreview, QueueNotes, RunPhase, SourcingRecord } from '../../contract/sourcing/records.ts';
import { textDigest, writtenDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { insideFolder } from '../../platform/files.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { initialName, mapBuilderSkuRows, templateFacts } from '../hand-over.ts';
import { pictureFolder } from '../pictures.ts';
import { selectedImages } from '../plan-pictures.ts';
import { templateRows } from '../rows.ts';

/** What becomes of an offer in the workbench. It is reached only by commands. */
export interface PlanSurroundings {
  root: string;
  invoke: Invoke;
}

const SKU_GUIDE =
  'SKU文案必须逐条完整包含原value1/value2，数字、原单位、共N的数量表达逐字保留；仅在每级30字预算内添加修饰词，无空间保持原文，不得替换、删减或补猜长度单位；补充说明不是规格事实，不拼回规格。';
/** The new product keeps it as what its images and texts should be like, so it says nothing of how to write them. */
const DIRECTION = '根据1688货源资料和已确认的商品事实生成本款可上架商品方案';

/** The images of such a plan are designed like those of a product that the seller has entered. */
const MODE = { product_plan_mode: true, unified_image_system: true, image_content_version: 2 } as const;

/** A photo of the new product, with the name that the seller reads there. */
interface HandedPicture extends EntryPhoto {
  name: string;
  /** The file of the offer. */
  file: string;
  kind: SourcingImage['kind'];
}

/** In bytes. More at once would hold up everything else. */
const PART = 3 * 1_000_000;

const ENTRY = 'product-entry-';

/** Names the request that creates a plan. However often it is sent, there is one product. */
export function externalId(key: string): string {
  return `${ENTRY}sourcing-${key}`;
}

/** As the workbench takes it from whoever enters a product. */
function requestId({ external_request_id }: QueuedPreview): string {
  return external_request_id.slice(ENTRY.length);
}

/** `deleted`: the seller has deleted its listing, so nothing can be done with it any more. */
export type FoundPlan = ProductView | 'deleted' | undefined;

/** The plan that a record has led to. One that was skipped may name the plan of another record. */
export function findPlan(
  surroundings: PlanSurroundings,
  { id, status, plan_id, payload }: SourcingRecord,
): Promise<FoundPlan> {
  const own = textDigest(payload.external_request_id || externalId(id));
  return readPlan(surroundings, status === 'skipped' ? own : plan_id || own);
}

export async function readPlan({ invoke }: PlanSurroundings, id: string): Promise<FoundPlan> {
  try {
    return productOf(await invoke('sop.get', { id }));
  } catch (error) {
    if (messageOf(error) === DRAFT_GONE) return 'deleted';
    if (error instanceof Refusal && error.status === 404) return undefined;
    throw error;
  }
}

export function productOf(job: JobView): ProductView {
  if (!job.preparation || !job.form) throw refuse('原请求已经建过方案，但详情未完整返回，请先核对');
  return job as ProductView;
}

/** The product was created with all that belongs to it. */
export function isStarted({ preparation }: ProductView): boolean {
  return Boolean(preparation.plan_source ?? preparation.source_fallback);
}

/** Whoever has written its title: such a plan is never generated again by itself. */
export function isGenerated({ preparation }: ProductView): boolean {
  return Boolean(preparation.operation_plan?.proposed?.title?.trim());
}

/** Nobody knows how its last step has ended. */
export function isUncertain({ state }: ProductView): boolean {
  return state === 'needs_reconcile';
}

/** What the seller would lose if the offer's rows were written into the plan again. */
export function queueSignature({ form }: Pick<ProductView, 'form'>): string {
  return writtenDigest(form);
}

/** Whether the seller has worked on the plan since the queue has left it. */
export function isEdited(
  product: ProductView,
  { queue_signature, queue_written }: Partial<QueueNotes>,
): boolean {
  return Boolean(queue_signature) && ![queue_signature, queue_written].includes(queueSignature(product));
}

/** Creates the product. `proceed` is called before each step. */
export async function createPlan(
  surroundings: PlanSurroundings,
  preview: QueuedPreview,
  proceed: (phase: RunPhase, notes?: Partial<QueuedPreview>) => Promise<unknown>,
): Promise<ProductView> {
  const { invoke } = surroundings;
  const { source, title, image_mode, category_path } = preview;
  const rows = templateRows(preview);
  const pictures = await handOverPictures(surroundings, preview);
  const names = new Map(pictures.map(({ file, name }) => [file, name]));
  const name = initialName(source);
  const isReference = image_mode === 'reference';
  const file = await invoke('sourcing1688.template_create', {
    offer_id: source.id ?? '',
    source_url: source.url,
    title: title ?? '',
    name,
    ...templateFacts(preview),
    skus: rows.map(row => ({ ...row, image_name: names.get(row.image_name) ?? '' })),
    images: pictures.map(({ name, kind }) => ({ name, kind: isReference ? 'reference' : kind })),
    category_path,
  });

  await proceed('template_check');
  const { valid, token } = await invoke('sop.product_template_preview', file);
  if (!valid) throw refuse('商品资料格式未通过检查，请打开预览修改');

  await proceed('plan_create', { queue_template_rows: rows });
  return invoke('sop.plan_start', {
    request_id: requestId(preview),
    name,
    template_token: token,
    materials: '',
    content: DIRECTION,
    image_plan_start: 'system_default',
    ...MODE,
    image_system_version: 2,
    attachments: pictures.map(({ name, sha256, role }) => ({ name, sha256, role, manual_override: true })),
  });
}

/** Hands over the pictures one by one. One that can't be read any more stays behind. */
async function handOverPictures(
  { root, invoke }: PlanSurroundings,
  preview: QueuedPreview,
): Promise<HandedPicture[]> {
  const folder = pictureFolder(root, preview.source.id);
  const handed: HandedPicture[] = [];
  const counts = { primary: 0, sku: 0, detail: 0 };
  for (const { name: file, kind } of selectedImages(preview)) {
    const bytes = await readPicture(folder, file);
    if (!bytes) continue;
    counts[kind] += 1;
    const ref_key = `picture-${handed.length + 1}`;
    const photo = await handOver(invoke, { request_id: requestId(preview), ref_key }, bytes);
    const ending = file.slice(file.lastIndexOf('.'));
    const role = preview.image_mode === 'reference' ? 'style_reference' : roleOf(kind, handed.length === 0);
    handed.push({ name: `${PICTURE_KINDS[kind]}${counts[kind]}${ending}`, file, kind, role, sha256: photo });
  }
  return handed;
}

/** Undefined when it can't be read any more, and for a name that leads elsewhere. */
async function readPicture(folder: string, name: string): Promise<Buffer | undefined> {
  try {
    return await readFile(insideFolder(folder, name));
  } catch {
    return undefined;
  }
}

async function handOver(
  invoke: Invoke,
  product: { request_id: string; ref_key: string },
  bytes: Buffer,
): Promise<string> {
  for (let offset = 0; ; offset += PART) {
    const end = offset + PART;
    const data = bytes.subarray(offset, end).toString('base64');
    const photo = await invoke('sop.product_photo', {
      ...product,
      offset,
      data,
      isLast: end >= bytes.length,
    });
    if (photo) return photo.sha256;
  }
}

/** All images of a product follow its one main photo. Where an offer has none, a SKU's picture shows the product, too. */
function roleOf(kind: SourcingImage['kind'], isFirst: boolean): PhotoRole {
  if (kind === 'detail') return 'product_detail';
  return isFirst ? 'product_primary' : 'product_front';
}

/** The plan's form with the rows as the seller has last seen them. */
export async function filledForm(
  surroundings: PlanSurroundings,
  product: ProductView,
  preview: QueuedPreview,
): Promise<DraftForm> {
  const rows = templateRows(preview);
  const skus = mapBuilderSkuRows(product, rows, preview.queue_template_rows).map((sku, index) => ({
    ...sku,
    ...skuFields(rows[index] as TemplateRow),
  }));
  const [category1, category2, category3] = preview.category_path.split(' → ');
  const form: DraftForm = { ...product.form, skus, category1, category2, category3 };
  const attributes = await attributesOf(surroundings, product, form);
  return { ...form, ...specNames(preview, form), attributes };
}

const MATERIAL = '材质';
/** Suppliers of clothes and the like write it under these names. */
const ALSO_MATERIAL = /^(?:主要?材质|材料|成分|主?面料(?:材质|成分)?)$/;

/** What the offer tells of what the marketplace asks in the product's category. The seller enters the rest. */
async function attributesOf(
  { invoke }: PlanSurroundings,
  product: ProductView,
  form: DraftForm,
): Promise<DraftAttribute[]> {
  const { attributes = [] } = form;
  if (attributes.length > 0) return attributes;
  const request = { categories: categoryNames(form), product_plan: true, read_platform: false };
  const { fields } = await invoke('builder.category_attributes', request).catch(() => ({ fields: [] }));
  const known = knownProperties(product);
  const material = known.find(({ name }) => ALSO_MATERIAL.test(name));
  return answersFromFacts(fields, [], material ? [...known, { ...material, name: MATERIAL }] : known);
}

export async function saveForm(
  { invoke }: PlanSurroundings,
  { id, revision, preparation }: ProductView,
  form: DraftForm,
): Promise<ProductView> {
  const saved = await invoke('sop.preparation_save', {
    id,
    revision,
    preparation_revision: preparation.revision,
    form,
  });
  const { skus = [] } = form;
  const isSame = (sku: DraftSku, index: number) => isDeepStrictEqual({ ...sku, ...skus[index] }, sku);
  if (saved.form.skus?.length !== skus.length || !saved.form.skus.every(isSame))
    throw refuse('SKU没有完整写入方案，没有请求模型。请重新生成');
  return saved;
}

function skuFields(row: TemplateRow): Partial<DraftSku> {
  return {
    value1: row.value1,
    value2: row.value2,
    price: row.price,
    stock: row.stock,
    cost: Number(row.cost),
    shipping_fee: Number(row.shipping_fee),
    pricing_factor: String(row.multiplier),
    source_specification: row.specification,
    // As the texts of packs count them.
    source_unit: row.unit || '件',
    source_quantity: row.quantity,
    source_note: row.note,
  };
}

/**
 * What the two texts of the SKUs stand for, as the marketplace calls it in most categories. A store's own names are known only
 * when the seller has chosen it.
 */
function specNames({ source }: SourcingPreview, { spec1, skus = [] }: DraftForm): Partial<DraftForm> {
  if (spec1) return {};
  const [first, second] = (source.skus[0]?.specs ?? []).map(({ name }) => usualName(name ?? ''));
  const names = { spec1: first ?? '规格', spec2: second ?? '数量' };
  if (names.spec1 === names.spec2) names.spec2 = names.spec1 === '规格' ? '款式' : '规格';
  return skus.some(({ value2 }) => value2) ? names : { spec1: names.spec1 };
}

function usualName(name: string): string {
  if (/颜色|花色|色号/.test(name)) return '颜色分类';
  if (/尺寸|尺码|大小|口径/.test(name)) return '尺寸';
  if (/款|型号|样式/.test(name)) return '款式';
  return /数量|件数|装/.test(name) ? '数量' : '规格';
}

/** Has the plan generated. From here on, it may be paid. */
export function generate({ invoke }: PlanSurroundings, product: ProductView): Promise<ProductView> {
  const { id, revision, preparation } = product;
  return invoke('sop.preparation_plan_generate', {
    id,
    revision,
    preparation_revision: preparation.revision,
    content: `${DIRECTION}。${SKU_GUIDE}`,
    scope: 'full',
    ...MODE,
  });
}
