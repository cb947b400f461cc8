import type { StatedPhoto } from '../../../../../contract/images/source-images.ts';
import type { DraftSku } from '../../../../../contract/listings/drafts.ts';
import { typedSpecValue } from '../../../../../contract/listings/emoji-and-length.ts';
import { isRecord } from '../../../../../contract/payload.ts';
import {
  INTAKE_VALUES,
  type IntakeCandidate,
  type IntakeValue,
  type SourcedValue,
} from '../../../../../contract/products/photo-recognition.ts';
import { photoId } from '../../../../../contract/products/photos.ts';
import type { ProductData } from '../../../../../contract/products/preparation.ts';
import { emptySku } from '../../../../../contract/skus/new-sku.ts';
import { hasOwnPrices } from '../../../../../contract/skus/skus-from-tables.ts';
import { eachSku } from '../../../../builder/draft-editor/index.ts';
import { SAVE_LIMIT } from '../../../../kit/time-limit.ts';
import { isTypingTaken } from '../../../../kit/unsaved-texts.ts';
import type { ActionOptions, OpenProduct, PlannedJob } from '../../../open-product/index.ts';
import { isCountable, type SkuLine, skuLines } from './recognized-skus.ts';

/** Where the outcome of a confirmation is shown. */
export const SKUS_PLACE = 'basic.skus';

const NO_PHOTO = '照片里的数量要有对应的商品照片，请先在“商品照片”里添加，或清空这个数量';

type Value = string | number | null;

/** The price of a SKU in yuan; null when it has none. */
export function enterPrice(product: OpenProduct, id: string, price: number | null): void {
  product.editForm(eachSku((sku): DraftSku => (sku.id === id ? { ...sku, price } : sku)));
}

/** What the seller says about a SKU counts at once, and needs no confirmation. */
export function enterValue(product: OpenProduct, key: string, field: IntakeValue, value: Value): void {
  const lines = linesOf(product);
  const line = lines.find(line => line.key === key);
  if (!line) return;
  const { sku, candidate, photo } = line;
  const isCounted = field.startsWith('depicted_');
  if (isCounted && value && !isCountable(photo)) throw new Error(NO_PHOTO);

  if (sku && !isCounted) {
    const isListed = field === 'source_specification' && value && isListedText(product, line);
    const changes = { [field]: value, ...(isListed && { value1: typedSpecValue(String(value)) }) };
    product.editForm(eachSku((row): DraftSku => (row.id === sku.id ? { ...row, ...changes } : row)));
  }
  if (!candidate) return;
  // SKUs that share a photo share the number of pieces in it.
  const changed = isCounted ? lines.filter(other => other.candidate && other.photo === photo) : [line];
  const entered: SourcedValue = { value, source: 'manual', pending: false };
  editCandidates(product, lines, line => (changed.includes(line) ? { [field]: entered } : {}));
  if (isCounted) void describePhotos(product, line => changed.some(({ key }) => key === line.key));
}

/**
 * Where buyers read the same text, it is that one which the seller corrects. Prices of a source table hold only for the texts
 * that it has.
 */
function isListedText(product: OpenProduct, { sku, values }: SkuLine): boolean {
  if (!sku?.value1) return true;
  const { preparation } = product.state().job ?? {};
  return sku.value1 === values.source_specification && preparation !== undefined && hasOwnPrices(preparation);
}

/**
 * Takes over everything that was recognised, as the seller sees it. SKUs that the product doesn't have are added. All of
 * this is one save, so nothing is left half done.
 */
export async function confirmSkus(product: OpenProduct): Promise<void> {
  if (!isTypingTaken()) return;
  const lines = linesOf(product);
  const open = lines.filter(isOpen);
  const uncounted = open.find(isUncounted);
  if (uncounted) {
    const text = `“${uncounted.values.source_specification || uncounted.key}”没有确认：${NO_PHOTO}。`;
    return product.tell(SKUS_PLACE, { kind: 'error', text });
  }
  await confirm(product, lines, open, { place: SKUS_PLACE, done: '已确认，可继续修改' });
}

/** Confirms the SKUs that lack nothing, when the seller goes on. Answers whether that is stored. */
export async function confirmCompleteSkus(product: OpenProduct, place: string): Promise<boolean> {
  const lines = linesOf(product);
  const complete = lines.filter(line => {
    const { source_quantity, source_unit } = line.values;
    return isOpen(line) && line.sku && source_quantity && source_unit && !isUncounted(line);
  });
  return complete.length === 0 || confirm(product, lines, complete, { place });
}

function isOpen({ candidate }: SkuLine): boolean {
  return candidate !== undefined && !candidate.confirmed;
}

/** Nobody can count pieces without the photo that shows them. */
function isUncounted({ values, photo }: SkuLine): boolean {
  return values.depicted_quantity !== '' && !isCountable(photo);
}

/** Where the page shows the outcome, and what it says when it has worked. */
type Shown = Pick<ActionOptions, 'place' | 'done'>;

async function confirm(
  product: OpenProduct,
  lines: SkuLine[],
  open: SkuLine[],
  shown: Shown,
): Promise<boolean> {
  const rows = new Map(open.map(line => [line.key, confirmedSku(line)]));
  const changed = new Map([...rows.values()].map(sku => [sku.id, sku]));
  const added = open.flatMap(({ key, sku }) => (sku ? [] : (rows.get(key) ?? [])));
  product.editForm(({ skus = [] }) => ({ skus: [...skus.map(sku => changed.get(sku.id) ?? sku), ...added] }));
  // The SKU's id is kept, so that a second confirmation finds the same one.
  editCandidates(product, lines, ({ key, candidate }) => {
    const sku = rows.get(key);
    return sku && candidate ? { ...settledValues(candidate), id: sku.id, confirmed: true } : {};
  });
  return describePhotos(product, ({ key }) => rows.has(key), shown);
}

function linesOf(product: OpenProduct): SkuLine[] {
  const { job } = product.state();
  return job ? skuLines(job) : [];
}

function confirmedSku({ sku, candidate, values }: SkuLine): DraftSku {
  const { source_specification, source_quantity, source_unit } = values;
  const row: DraftSku = sku ?? {
    ...emptySku(crypto.randomUUID()),
    value1: source_specification,
    source_template_row: candidate?.source_template_row ?? null,
  };
  const confirmed: DraftSku = { ...row };
  if (source_specification) confirmed.source_specification = source_specification;
  if (source_quantity) confirmed.source_quantity = Number(source_quantity);
  if (source_unit) confirmed.source_unit = source_unit;
  return confirmed;
}

function settledValues(candidate: IntakeCandidate): Partial<IntakeCandidate> {
  const values = INTAKE_VALUES.map(field => [field, candidate[field]] as const);
  return Object.fromEntries(
    values.flatMap(([field, value]) =>
      typeof value === 'object' ? [[field, { ...value, pending: false }]] : [],
    ),
  );
}

function editCandidates(
  product: OpenProduct,
  lines: SkuLine[],
  change: (line: SkuLine) => Partial<IntakeCandidate>,
): void {
  const changes = new Map(lines.map(line => [line.candidate, change(line)]));
  product.editData(({ options }): ProductData => {
    const intake = options?.image_intake;
    if (!intake) return {};
    const sku_candidates = intake.sku_candidates.map(candidate => ({
      ...candidate,
      ...changes.get(candidate),
    }));
    return { options: { ...options, image_intake: { ...intake, sku_candidates } } };
  });
}

/** Saves the edits, and passes on how many pieces the photos show. Answers whether all of it is stored. */
async function describePhotos(
  product: OpenProduct,
  isMeant: (line: SkuLine) => boolean,
  { place, done }: Shown = { place: SKUS_PLACE },
): Promise<boolean> {
  const { job } = product.state();
  if (!job) return false;
  // The page shows why a save has failed.
  const isSaved = await product.saveEdits().then(
    () => true,
    () => false,
  );
  const images = statedPhotos(job, skuLines(job).filter(isMeant));
  if (isSaved && images.length > 0) {
    const options = { place, done, limit: SAVE_LIMIT };
    return Boolean(await product.act('sop.preparation_source_images_reclassify', { images }, options));
  }
  if (isSaved && done) product.tell(place, { kind: 'success', text: done });
  return isSaved;
}

function statedPhotos({ form }: PlannedJob, lines: SkuLine[]): StatedPhoto[] {
  const skuIds = form.skus?.map(({ id }) => id) ?? [];
  const photos = new Map<string, StatedPhoto>();
  for (const { photo, candidate, values } of lines) {
    if (!isCountable(photo)) continue;
    const { id, role, sku_ids = [] } = photo;
    const stated = {
      attachment_id: photoId(photo),
      role: role as StatedPhoto['role'],
      // Those that were removed since can't be named.
      sku_ids: sku_ids.filter(id => skuIds.includes(id)),
    };
    const depicted_quantity = Number(values.depicted_quantity);
    const depicted_unit = values.depicted_unit.trim();
    const isKnown = photo.depicted_quantity === depicted_quantity && photo.depicted_unit === depicted_unit;
    const { depicted_quantity: counted } = candidate ?? {};
    const isCleared = isRecord(counted) && counted.source === 'manual' && !depicted_quantity;
    if (depicted_quantity && depicted_unit && !isKnown)
      photos.set(id, { ...stated, depicted_quantity, depicted_unit });
    else if (isCleared && photo.depicted_quantity) photos.set(id, { ...stated, clear_depicted: true });
  }
  return [...photos.values()];
}
