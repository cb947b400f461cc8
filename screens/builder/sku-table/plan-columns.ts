/*
 * Derives what a row shows in the plan columns, and lists the SKUs that still lack data. The
 * editable texts come from the SKU itself; the matching recognition candidate adds only the
 * depicted count and the marks for guessed values. The check for missing data looks at the SKUs
 * alone, so a recognised value doesn't fill a gap there.
 */
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type {
  IntakeCandidate,
  IntakeField,
  SourcedValue,
} from '../../../contract/products/photo-recognition.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import type { SkuTableItem } from './item.ts';

/** What a row shows in the columns that only a product plan has. */
export interface PlannedCells {
  specification: string;
  quantity: string;
  unit: string;
  /** How many pieces the photo shows and where the number comes from; empty when it isn't known. */
  depicted: string;
  /** Values that no person has entered. The seller should check them. */
  guessed: Record<'specification' | 'quantity' | 'unit', boolean>;
}

const SOURCE_LABELS: Record<string, string> = {
  excel: '资料表',
  reference: '参考资料',
  model: '图片识别',
  default: '默认值',
  manual: '手动填写',
  user: '已确认',
};

export function plannedCells(sku: DraftSku, { preparation }: SkuTableItem): PlannedCells {
  const candidates = preparation?.options?.image_intake?.sku_candidates ?? [];
  // The first match wins. Without one, the empty candidate gives no depicted text and no marks.
  const candidate = candidates.find(entry => isAbout(entry, sku)) ?? {};
  const guessed = (field: 'specification' | 'quantity' | 'unit', ...trusted: string[]) => {
    const source = sourceOf(candidate, field);
    const known = candidate[`source_${field}`];
    // A confirmed candidate clears all three marks, a source value with pending: false only its
    // own.
    if (candidate.confirmed || (typeof known === 'object' && known.pending === false)) return false;
    // An unknown source isn't marked. “manual” is enough for a specification, but a quantity or
    // unit from there is still marked.
    return source !== undefined && ![...trusted, 'user'].includes(source);
  };
  return {
    specification: sku.source_specification ?? sku.value1,
    quantity: String(sku.source_quantity ?? ''),
    unit: sku.source_unit ?? '',
    depicted: depictedText(candidate),
    guessed: {
      specification: guessed('specification', 'excel', 'manual'),
      quantity: guessed('quantity', 'excel'),
      unit: guessed('unit', 'excel'),
    },
  };
}

function isAbout(candidate: IntakeCandidate, sku: DraftSku): boolean {
  // ref_key counts only when the id is null, missing or empty.
  const identity = candidate.id || candidate.ref_key;
  if (identity && identity === sku.id) return true;
  // Without the check for a filled row, two empty rows would match and a SKU would get another's
  // data.
  return Boolean(sku.source_template_row) && candidate.source_template_row === sku.source_template_row;
}

function sourceOf(candidate: IntakeCandidate, field: IntakeField): string | undefined {
  // The depicted quantity is stored without the “source_” prefix of the other fields.
  const own = field === 'depicted_quantity' ? candidate[field] : candidate[`source_${field}`];
  // The value's own source goes before provenance, which also serves bare numbers and texts.
  return (typeof own === 'object' ? own?.source : undefined) ?? candidate.provenance?.[field]?.source;
}

function depictedText(candidate: IntakeCandidate): string {
  const quantity = plain(candidate.depicted_quantity);
  // A quantity of 0 is the text “0” here, so it is still shown.
  if (!quantity) return '';
  const source = SOURCE_LABELS[sourceOf(candidate, 'depicted_quantity') ?? ''] ?? '来源未知';
  return `${quantity} ${plain(candidate.depicted_unit)} ${source}`;
}

function plain(value: SourcedValue | string | number | undefined): string {
  return String((typeof value === 'object' ? value?.value : value) ?? '');
}

/** One line for every SKU without the data that the image plan needs. */
export function missingData(skus: DraftSku[]): { id: string; text: string }[] {
  return skus.flatMap(sku => {
    const { id, value1, source_quantity, source_unit, source_specification } = sku;
    // The order of these keys is the order of the labels in the message.
    const missing = Object.entries({
      销售数量: source_quantity,
      单位: source_unit,
      规格: isBlank(source_specification) ? value1 : source_specification,
    });
    const labels = missing.filter(([, value]) => isBlank(value)).map(([label]) => label);
    if (labels.length === 0) return [];
    return [{ id, text: `SKU ${skuLabel(sku)}：缺少 ${labels.join('、')}` }];
  });
}

/**
 * Spaces alone are blank, but 0 is a value.
 */
function isBlank(value: string | number | null | undefined): boolean {
  return String(value ?? '').trim() === '';
}
