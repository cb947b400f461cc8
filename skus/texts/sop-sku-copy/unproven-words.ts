import { LONGEST_SPEC_VALUE } from '../../../contract/limits.ts';
import { EMOJI } from '../../../contract/listings/emoji-and-length.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/products/preparation.ts';
import { count, DIMENSIONS } from '../../../contract/skus/sop-sku-limits.ts';
import type { OriginalValues, SkuCopyRow, SkuTextRepair } from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { changesOriginal } from './misleading-words.ts';
import { CONTROL_CHARACTER } from './prefix-and-suffix.ts';

/** The original texts may stand in another notation: these signs don't count. */
const SIGNS = '\\s·/、，,；;：:（）()\\-';
const NOTATION = new RegExp(`[${SIGNS}]+`, 'gu');
/** This hyphen does: "-25℃" isn't "25℃". */
const BELOW_ZERO = /(?<!\w)-(?=[\d.]+\s*[℃°度])/g;
/** No SKU text has a line break. */
const NUMBERS_APART = '\n';
const SEPARATORS = /[，,；;、\s]+/u;
/** In UTF-16 units. */
const LONGEST_SUPPORT = 30;
const LONGEST_NAME_DETAIL = 12;

/** Nobody may say this without a certificate. */
const FOOD_GRADE = '食品级';

const KEYS = new Set(['id', 'value1', 'value2', 'fact_ids']);

interface PlannedRow {
  id: string;
  value1: unknown;
  value2: unknown;
}

export const ORIGINAL_LOST = 'SKU原始容量、装数、盖型和规格事实必须完整保留';

/**
 * Gives the rows the texts that were planned for them. Each has to contain its original. Words that neither a fact nor
 * the product's name supports are kept, or with `repair` replaced by the original, which is then in the result.
 */
export function takePlannedRows(
  rows: SkuCopyRow[],
  given: unknown,
  {
    originals,
    preparation,
    repair,
  }: { originals: OriginalValues; preparation: PreparationRecord; repair: boolean },
): SkuTextRepair[] {
  const planned = readPlannedRows(given, rows);
  const names = longestFirst(productNames(preparation.name ?? '').map(plain));
  const repairs: SkuTextRepair[] = [];
  for (const row of rows) {
    for (const dimension of DIMENSIONS) {
      const value = planned.get(row.id)?.[dimension];
      if (!isSpecValue(value)) throw refuse(`规格文字最多 ${LONGEST_SPEC_VALUE} 个字，不能有换行和表情符号`);
      const original = originals[row.id]?.[dimension] ?? '';
      const added = wordsBeside(original, value);
      if (added === undefined) throw refuse(ORIGINAL_LOST);
      const unsupported = withoutSupport(added, names, supportFor(row, preparation.facts ?? []));
      if (unsupported.includes(FOOD_GRADE))
        throw refuse('SKU文案包含“食品级”，缺少可核验依据；请补充来源或删除该词');
      if (unsupported && repair) {
        row[dimension] = original;
        repairs.push({ id: row.id, dimension, value, reason: '缺少可核验依据，已保留原SKU' });
        continue;
      }
      row[dimension] = value;
    }
  }
  return repairs;
}

function readPlannedRows(given: unknown, rows: readonly SkuCopyRow[]): Map<string, PlannedRow> {
  const planned = new Map<string, PlannedRow>();
  for (const row of Array.isArray(given) ? given : []) {
    if (!isRecord(row) || !Object.keys(row).every(key => KEYS.has(key)))
      throw refuse('规格文案只能包含两级规格文字和依据');
    planned.set(String(row.id), row as unknown as PlannedRow);
  }
  const complete =
    Array.isArray(given) && given.length === rows.length && rows.every(({ id }) => planned.has(id));
  if (!complete) throw refuse('SKU文案和商品的SKU对不上。请重新打开这个商品，再试一次');
  return planned;
}

function isSpecValue(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    count(value, 'unicode') <= LONGEST_SPEC_VALUE &&
    !CONTROL_CHARACTER.test(value) &&
    !EMOJI.test(value)
  );
}

/** What a text says beside its original. Undefined when it doesn't contain the original as it is. */
export function wordsBeside(originalText: string, shownText: string): string | undefined {
  const [original, text] = [withMinus(originalText), withMinus(shownText.normalize('NFC'))];
  if (plain(original) === plain(text)) return '';
  const found = original ? text.matchAll(inAnyNotation(original)) : [];
  for (const { 0: own, index } of found) {
    const head = text.slice(0, index);
    const tail = text.slice(index + own.length);
    if (!changesOriginal(head, own, tail)) return plain(head + tail);
  }
  return undefined;
}

function withMinus(text: string): string {
  return text.replaceAll(BELOW_ZERO, '−');
}

/** Finds a text also when other signs stand in it, or none. */
function inAnyNotation(text: string): RegExp {
  const parts = [...plain(text)].map((character, place, all) => {
    if (character === NUMBERS_APART) return `[${SIGNS}]+`;
    const next = all[place + 1] ?? '';
    const signs = next && !/^\d[\d\n]$/.test(character + next) ? `[${SIGNS}]*` : '';
    return `\\u{${character.codePointAt(0)?.toString(16)}}${signs}`;
  });
  return new RegExp(parts.join(''), 'gu');
}

function withoutSupport(added: string, names: string[], support: string[]): string {
  const name = names.find(name => added.includes(name)) ?? '';
  return support.reduce((rest, word) => rest.replaceAll(word, ''), added.replace(name, '')).trim();
}

/** The words of the confirmed facts that hold for a SKU. */
function supportFor({ id, value1, value2 }: SkuCopyRow, facts: readonly ProductFact[]): string[] {
  const words = facts
    .filter(
      ({ status, sku_ids, requires }) =>
        status === 'confirmed' &&
        (!sku_ids || sku_ids.includes(id)) &&
        (!requires || `${value1} ${value2}`.includes(requires)),
    )
    .flatMap(({ field, value }) => [field, value])
    .filter(text => typeof text === 'string')
    .flatMap(text => text.split(SEPARATORS))
    .filter(word => word.length <= LONGEST_SUPPORT);
  return longestFirst(words.map(plain));
}

/** The product's name. For a name such as "保温杯(大号)" also those with the detail elsewhere: "大号保温杯". */
function productNames(name: string): string[] {
  const [, product, detail] = /^([^()（）]+)[(（]([^()（）]+)[)）]$/u.exec(name.normalize('NFC')) ?? [];
  if (!product || !detail || detail.length > LONGEST_NAME_DETAIL) return [name];
  const places = Array.from({ length: product.length + 1 }, (_, place) => place);
  return [name, ...places.map(place => `${product.slice(0, place)}${detail}${product.slice(place)}`)];
}

/** The text without the signs that don't count. Between two numbers they do: "4-6寸" isn't "46寸". */
function plain(text: string): string {
  return text.normalize('NFC').replaceAll(NOTATION, (signs, at: number, whole: string) => {
    const apart = /\d$/.test(whole.slice(0, at)) && /^\d/.test(whole.slice(at + signs.length));
    return apart ? NUMBERS_APART : '';
  });
}

function longestFirst(texts: string[]): string[] {
  return texts.filter(Boolean).toSorted((a, b) => b.length - a.length);
}
