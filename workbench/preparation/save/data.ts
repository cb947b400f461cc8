/*
 * Defines what a client may change in a product's record and checks that a request keeps to it.
 * The type `ProductData` gives the compiler the allowed fields, and `FIELDS` must have an entry
 * for each of them, so a field added to the type doesn't compile until it has a check. `readData`
 * applies these entries to the request and returns it unchanged, or throws at the first problem.
 */
import { isRecord, isTooDeep } from '../../../contract/payload.ts';
import { DIRECTION_FIELDS, type PreparationRecord } from '../../../contract/preparation.ts';
import { refuse } from '../../../platform/refusal.ts';
import { requireFewFacts } from '../facts.ts';
import type { Preparation } from '../record.ts';

/** What a client can change in a product's record. */
export type ProductData = Partial<
  Pick<Preparation, 'name' | 'source' | 'direction' | 'facts' | 'options' | 'pricing' | 'qualification'> &
    Pick<PreparationRecord, 'direction_fields' | 'workflow'>
> & {
  /** SKUs that were removed, as the client last had them. */
  removed_skus?: RemovedSku[];
};

/**
 * A client may send the row as its page shows it, so only the ID has to be usable at this point.
 */
export interface RemovedSku {
  id: string;
  /** The SKU was added after the last save, so the draft has never had it. */
  draft_added?: boolean;
  /**
   * These are the other fields of the row. They are `unknown` because their values aren't checked
   * here.
   */
  [key: string]: unknown;
}

type Check = (value: unknown) => boolean;

/**
 * Applies to the removals named in one request, not to all that the record keeps.
 */
const MOST_REMOVED = 100;
const MOST_DIRECTIONS = 12;
/**
 * Counted by `length`, in UTF-16 units, so a character outside the basic plane counts as two.
 */
const LONGEST_DIRECTION = 500;
/** In UTF-16 units of its JSON. */
const LONGEST_WORKFLOW = 5000;
const LAST_STEP = 4;

/**
 * The checks from here on are constants that run while the module loads, so each must stand above
 * its first use there.
 */
const text: Check = value => typeof value === 'string';
const flag: Check = value => typeof value === 'boolean';
const oneOf =
  (...allowed: unknown[]): Check =>
  value =>
    allowed.includes(value);
/**
 * This sets no limit on the length. Checks that need one compare it after the list has passed.
 */
const listOf =
  (check: Check): Check =>
  value =>
    Array.isArray(value) && value.every(check);
/**
 * Accepts a field that is left out. Null still has to pass the inner check.
 */
const optional =
  (check: Check): Check =>
  value =>
    value === undefined || check(value);
/** Other fields can have any value. */
const recordOf =
  (fields: Record<string, Check>): Check =>
  value =>
    isRecord(value) && Object.entries(fields).every(([key, check]) => check(value[key]));

/**
 * The order matters: only after `listOf` has passed is `texts` known to be a list whose length can
 * be read. Twelve texts of 500 units pass; a thirteenth text or a 501st unit doesn't.
 */
const isDirections: Check = value =>
  isRecord(value) &&
  Object.entries(value).every(
    ([key, texts]) =>
      oneOf(...DIRECTION_FIELDS)(key) &&
      listOf(item => text(item) && String(item).length <= LONGEST_DIRECTION)(texts) &&
      (texts as string[]).length <= MOST_DIRECTIONS,
  );

const isWorkflow = recordOf({
  // Applying a source table doesn't need one.
  step: optional(step => Number.isInteger(step) && Number(step) >= 0 && Number(step) <= LAST_STEP),
  snapshot: optional(text),
  spu_codes: optional(listOf(text)),
  spu: optional(text),
  mapping: optional(isRecord),
});

/**
 * Only the shape of a fact is checked. Its texts may be empty, and two facts may have the same ID.
 */
const isFact = recordOf({
  id: text,
  field: text,
  value: text,
  source: text,
  status: oneOf('pending', 'confirmed', 'conflict'),
  sku_ids: optional(listOf(text)),
  requires: optional(text),
  matrix: optional(flag),
});

/**
 * Shared by the three fields that hold several values, so the client isn't told which value was
 * wrong.
 */
const MISSING = '缺少核对信息';

/** Each field with the refusal of a value that can't be used. */
const FIELDS: Record<keyof ProductData, [check: Check, refusal: string]> = {
  name: [text, '商品名称格式错误'],
  source: [text, '商品来源格式错误'],
  direction: [text, '商品方向格式错误'],
  direction_fields: [isDirections, `商品方向每项最多${MOST_DIRECTIONS}条，每条最多${LONGEST_DIRECTION}字`],
  workflow: [
    value => isWorkflow(value) && JSON.stringify(value).length <= LONGEST_WORKFLOW,
    '准备步骤格式错误',
  ],
  facts: [listOf(isFact), '事实字段格式错误'],
  options: [
    recordOf({
      verified: optional(flag),
      mode: optional(oneOf('operator', 'platform', 'manual')),
      store_id: optional(text),
      signature: optional(text),
      source: optional(text),
      checked_at: optional(text),
      error: optional(text),
      image_intake: optional(recordOf({ sku_candidates: optional(listOf(isRecord)) })),
    }),
    MISSING,
  ],
  pricing: [
    recordOf({
      mode: oneOf('source_plus', 'cost_plus', 'direct'),
      confirmed: optional(flag),
      multiplier: optional(isAmount),
      source: optional(text),
      fee: optional(isAmount),
    }),
    MISSING,
  ],
  qualification: [
    recordOf({ status: oneOf('unknown', 'required', 'not_applicable'), source: text }),
    MISSING,
  ],
  removed_skus: [
    value =>
      listOf(recordOf({ id: id => text(id) && id !== '' }))(value) && (value as []).length <= MOST_REMOVED,
    '待保存的删除记录格式错误',
  ],
};

/** The changes of a client. Refuses unknown fields, and values that the program can't use. */
export function readData(data: unknown = {}): ProductData {
  // The default covers undefined alone, so null fails as not being a record. Deeply nested data is
  // refused before any field is looked at.
  if (!isRecord(data) || isTooDeep(data)) throw refuse('准备资料格式错误', 400);
  for (const [key, value] of Object.entries(data)) {
    // `hasOwn` keeps out names that every object inherits. Looking up `toString` directly would
    // give a function and not a pair.
    if (!Object.hasOwn(FIELDS, key)) throw refuse('不支持的准备字段', 400);
    const [check, refusal] = FIELDS[key as keyof ProductData];
    if (!check(value)) throw refuse(refusal, 400);
  }
  const read: ProductData = data;
  // Needs a list of well-formed facts, which the loop has just made sure of. Without facts it gets
  // an empty list.
  requireFewFacts(read.facts ?? []);
  return read;
}

/**
 * A function declaration, unlike the other checks, so `FIELDS` can use it although it stands
 * below.
 */
function isAmount(value: unknown): boolean {
  return typeof value === 'string' || typeof value === 'number';
}
