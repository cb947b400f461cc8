import { type DraftForm, skuLabel } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { entryOf } from '../../../contract/skus/original-texts.ts';
import { DIMENSIONS, values } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  FactConflictWarning,
  OriginalValues,
  SkuTexts,
  SkuValues,
} from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';

/** Line breaks and other characters that a SKU's text can't have. */
export const CONTROL_CHARACTER = /\p{Cc}/u;

export const ORIGINAL_LOST = 'SKU原始容量、装数、盖型和规格事实必须完整保留';
const NEGATION_BEFORE = /[不无非未没][\s（(]*$/;
/** Across the line break, a number or a foreign word goes on. */
const RUNS_ON = /−\n\d|[a-z\d]\n[a-z]|\d[-—–.~～至到/*×x+]*\n[-—–.~～至到/*×x+]*\d/i;

const WITHOUT_LID = /不带盖|无盖/;
const SEALED = '密封';

/** The texts that differ from the other ones. */
export function differentTexts(rows: readonly SkuValues[], others: readonly SkuValues[]): SkuTexts {
  const known = new Map(rows.map(row => [row.id, row]));
  const entries = others.map(other => {
    const row = known.get(other.id) ?? other;
    const different = DIMENSIONS.filter(dimension => row[dimension] !== other[dimension]);
    return [other.id, Object.fromEntries(different.map(dimension => [dimension, row[dimension]]))] as const;
  });
  return Object.fromEntries(entries.filter(([, texts]) => Object.keys(texts).length > 0));
}

/** Texts of SKUs that the draft doesn't have any more. They may come back. */
export function otherTexts(texts: SkuTexts = {}, form: DraftForm): SkuTexts {
  const present = new Set(values(form).map(({ id }) => id));
  return Object.fromEntries(Object.entries(texts).filter(([id]) => !present.has(id)));
}

/** A digest of everything that texts are written for. Texts and claims count only for the same product. */
export function productScope(
  { name, source, matrix, attachments = [], facts = [] }: PreparationRecord,
  form: DraftForm,
  hash: (value: unknown) => string,
): string {
  return hash({
    name,
    source,
    spu: matrix?.spu_code,
    source_hash: matrix?.source_hash,
    attachments: attachments.map(({ id, sha256 }) => [id, sha256]),
    facts: facts.map(({ id, field, value, source }) => [id, field, value, source]),
    ids: values(form).map(({ id }) => id),
  });
}

/** Puts words around an original. Refuses words that would change what it says. */
export function withWords(head: string, original: string, tail: string): string {
  const text = `${head}${original}${tail}`;
  if (changesOriginal(head, original, tail))
    throw refuse(`“${text}”会让人误解原规格“${original}”，请加空格或换用其他文字`);
  return text;
}

/** Whether an original says something else between these texts: "2只装" after a "1", "L" after an "X", "带盖" after "不". */
export function changesOriginal(head: string, original: string, tail: string): boolean {
  return (
    NEGATION_BEFORE.test(head) || RUNS_ON.test(`${head}\n${original}`) || RUNS_ON.test(`${original}\n${tail}`)
  );
}

export function refuseSameTexts(rows: readonly SkuValues[]): void {
  const row = repeatedTexts(rows);
  if (row) throw refuse(`有两个SKU都会变成“${skuLabel(row)}”，请保留能区分它们的文字`);
}

/** A SKU with the same two texts as one before it. */
export function repeatedTexts(rows: readonly SkuValues[]): SkuValues | undefined {
  const seen = new Set<string>();
  return rows.find(({ value1, value2 }) => {
    const texts = JSON.stringify([value1, value2]);
    if (seen.has(texts)) return true;
    seen.add(texts);
    return false;
  });
}

/** The texts that promise a seal although the product has no lid. */
export function factConflictWarnings(
  rows: readonly SkuValues[],
  originals: OriginalValues,
): FactConflictWarning[] {
  const warned = rows.filter(({ id }) => {
    const { value1 = '', value2 = '' } = entryOf(originals, id) ?? {};
    return WITHOUT_LID.test(`${value1} ${value2}`);
  });
  return warned.flatMap(row =>
    DIMENSIONS.filter(dimension => row[dimension]?.includes(SEALED)).map(dimension => ({
      id: row.id,
      dimension,
      message: '原始规格标注不带盖/无盖，但文案包含密封，请人工核对',
    })),
  );
}
