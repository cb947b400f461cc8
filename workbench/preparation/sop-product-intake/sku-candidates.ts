/*
 * Works out a specification, quantity and unit for each SKU, and notes for each value where it
 * comes from and whether it is still pending. The SKU's own value comes first, then the model's
 * proposal, then a default. Appearance, relations and depicted amounts come from a matching photo
 * instead. The result has the order of the given SKUs.
 */
import { asList, asText, isGiven, isRecord } from '../../../contract/payload.ts';
import type {
  IntakeSku,
  ReceiptPhoto,
  ReceiptSku,
  RecognizedSkus,
  SourcedValue,
} from '../../../contract/products/photo-recognition.ts';
import { emptyMetadata } from './appearance-and-sizes.ts';
import type { SeenPhoto } from './choose-main-photo.ts';

/** What is known about each SKU, and where it comes from. */
export function skuCandidates(skus: IntakeSku[], photos: SeenPhoto[], said: RecognizedSkus): ReceiptSku[] {
  const defaults = {
    source_specification: null,
    source_quantity: 1,
    source_unit: commonUnit(skus) || asText(said.common_unit) || '件',
  };
  // The list is the model's, so entries that aren't objects are dropped before `ref_key` is read
  // from them.
  const proposals = asList(said.sku_candidates).filter(isRecord);
  const primary = photos.find(({ image }) => image.role_candidate === 'product_primary');

  return skus.map((sku): ReceiptSku => {
    // If the model proposes twice for one SKU, the first proposal counts.
    const proposal = proposals.find(({ ref_key }) => ref_key === sku.ref_key);
    const known = (field: keyof typeof defaults): SourcedValue => {
      const [own, proposed] = [sku[field], proposal?.[field]];
      // Only a value from the table is settled at once. One from a reference stays pending, like
      // those of the model and the defaults.
      if (isGiven(own))
        return isFromTable(sku) ? sourceField(own, 'excel', false) : sourceField(own, 'reference');
      return isGiven(proposed) ? sourceField(proposed, 'model') : sourceField(defaults[field], 'default');
    };
    // A SKU without a photo of its own borrows the primary one, so `matched_image_ref` doesn't
    // prove that the photo shows this SKU.
    const photo = photos.find(({ image }) => shows(image, sku)) ?? primary;
    const seen = photo?.metadata ?? emptyMetadata('');
    const specification = known('source_specification');
    const quantity = known('source_quantity');
    const unit = known('source_unit');
    const depicted_quantity = sourceField(seen.depicted_quantity, 'model');
    const depicted_unit = sourceField(seen.depicted_unit, 'model');
    return {
      ref_key: sku.ref_key,
      source_template_row: sku.source_template_row,
      id: sku.id,
      source_specification: specification,
      source_quantity: quantity,
      source_unit: unit,
      depicted_quantity,
      depicted_unit,
      matched_image_ref: photo?.image.ref_key ?? null,
      appearance: seen.appearance,
      relations: seen.relations,
      provenance: { specification, quantity, unit, depicted_quantity, depicted_unit },
      confirmed: false,
    };
  });
}

/** Whether the model has seen the SKU in the photo. */
export function shows({ sku_ref_keys }: ReceiptPhoto, { ref_key, id }: IntakeSku): boolean {
  return sku_ref_keys.some(key => key === ref_key || key === id);
}

function isFromTable({ source_template_row, source_origin }: IntakeSku): boolean {
  return source_template_row !== '' && source_origin !== 'reference';
}

/**
 * Numbers stay numbers, 0 included. An empty text becomes `null`.
 */
function sourceField(value: unknown, source: string, pending = true): SourcedValue {
  return { value: typeof value === 'number' ? value : asText(value) || null, source, pending };
}

/** The unit of all SKUs that have one. */
function commonUnit(skus: IntakeSku[]): string | undefined {
  // Two entries of the set are enough to tell. The units 个, none and 个 give 个, but 个 and 盒 give
  // `undefined`, and then the model's common unit or 件 is used.
  const [unit, another] = new Set(skus.map(sku => sku.source_unit).filter(Boolean));
  return another === undefined ? unit : undefined;
}
