import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { asText, isRecord } from '../../../contract/payload.ts';
import type { ReferenceSpecification } from '../../../contract/products/marketplace-product.ts';
import type { IntakeSku } from '../../../contract/products/photo-recognition.ts';
import type { TemplateSku } from '../../../contract/products/template.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { countedIn, packText, sizeText } from '../../../contract/skus/size-and-pack.ts';

/** A SKU's text as the two values that file names are compared with. */
type Reading = Pick<DraftSku, 'value1' | 'value2'>;

/** A SKU of a product that doesn't exist yet, as its photos name it and a model is told about it. */
export interface IntakeSkuRow extends IntakeSku {
  /** The same as `ref_key`: with the label, the row is a choice in a list. */
  value: string;
  label: string;
  /** How the names of photos may call it, the likeliest first. */
  readings: Reading[];
}

/** A model can't name a SKU by any other text. */
const IS_KEY = /^[\w-]{1,120}$/;

export function templateRowKey(row: number): string {
  return `row-${row}`;
}

/** The SKUs of a filled template. The product's own SKUs will be found by the numbers of their rows. */
export function templateRows(skus: TemplateSku[]): IntakeSkuRow[] {
  return skus.map(sku => {
    const { row, code, specification, quantity, quantity_unit, lid } = sku;
    const ref_key = templateRowKey(row);
    const isSingle = quantity === 1 && !quantity_unit;
    // The template's own unit belongs to the size.
    const source_specification = sizeText(sku);
    const label = skuLabel({
      value1: source_specification || code || `第${row}行`,
      value2: isSingle ? lid : packText(sku),
    });
    return skuRow(ref_key, label, {
      id: ref_key,
      source_template_row: String(row),
      source_specification,
      source_quantity: quantity,
      source_unit: countedIn(sku),
      // Hardly anybody names a file "红色件.jpg", and not everybody "红色无盖.jpg".
      readings: [`${source_specification} ${lid}`, `${specification} ${lid}`, specification].flatMap(
        readingsOf,
      ),
    });
  });
}

/** The SKUs of another product, when the seller has none of their own yet. */
export function referenceRows(specifications: ReferenceSpecification[], title: string): IntakeSkuRow[] {
  return specifications.map(({ values }, index) => {
    const source_specification = specificationText(values);
    return skuRow(`reference-${index + 1}`, source_specification, {
      source_origin: 'reference',
      source_specification,
      title_context: title,
    });
  });
}

function specificationText(values: ReferenceSpecification['values']): string {
  return values.map(({ name, value }) => `${name || '规格'}:${value}`).join(' / ');
}

/** The SKUs that the dialog was opened with: records, or only their texts. */
export function givenRows(skus: unknown[]): IntakeSkuRow[] {
  return skus.map((given, index) => {
    const sku = isRecord(given) ? given : { name: given, source_specification: given };
    const id = asText(sku.id);
    const key = asText(sku.ref_key) || id;
    const texts = [sku.name, sku.source_specification, sku.specification, sku.value1, sku.code, id];
    const quantity = Number(sku.source_quantity ?? sku.quantity);
    const label = texts.map(asText).find(Boolean) ?? '';
    return skuRow(IS_KEY.test(key) ? key : `given-${index + 1}`, label, {
      id: id || null,
      source_template_row: asText(sku.source_template_row ?? sku.row),
      source_specification: asText(sku.source_specification) || asText(sku.specification),
      source_quantity: Number.isSafeInteger(quantity) && quantity > 0 ? quantity : null,
      source_unit: asText(sku.source_unit) || asText(sku.unit),
      readings: readingsOf(label),
    });
  });
}

/** "橙色 350 ml" is the colour 橙色 in the size 350 ml. Some sellers write the size first. */
function readingsOf(text: string): Reading[] {
  const words = text.trim().split(/\s+/);
  const [first = '', last = ''] = [words[0], words.at(-1)];
  return [
    { value1: first, value2: words.slice(1).join(' ') },
    { value1: last, value2: words.slice(0, -1).join(' ') },
  ];
}

function skuRow(ref_key: string, label: string, known: Partial<IntakeSkuRow>): IntakeSkuRow {
  return {
    ref_key,
    value: ref_key,
    label: label || ref_key,
    id: null,
    source_template_row: '',
    source_origin: '',
    source_specification: '',
    source_quantity: null,
    source_unit: '',
    title_context: '',
    readings: [],
    ...known,
  };
}
