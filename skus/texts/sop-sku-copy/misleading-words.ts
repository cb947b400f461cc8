import { entryOf } from '../../../contract/skus/original-texts.ts';
import { DIMENSIONS } from '../../../contract/skus/sop-sku-limits.ts';
import type { FactConflictWarning, OriginalValues, SkuValues } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';

const NEGATION_BEFORE = /[不无非未没][\s（(]*$/;
/** Across the line break, a number or a foreign word goes on. */
const RUNS_ON = /−\n\d|[a-z\d]\n[a-z]|\d[-—–.~～至到/*×x+]*\n[-—–.~～至到/*×x+]*\d/i;

const WITHOUT_LID = /不带盖|无盖/;
const SEALED = '密封';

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
