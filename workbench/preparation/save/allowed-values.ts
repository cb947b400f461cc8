/*
 * Checks the changes that a client sends for a product's record before they are used. Small
 * functions build checks from other checks, `FIELDS` pairs each allowed field with its check and
 * its refusal, and `readData` runs the pairs over what was sent. The first field that fails stops
 * everything, so no part of a bad request is returned.
 */
import { isRecord, isTooDeep } from '../../../contract/payload.ts';
import type { ImageIntake } from '../../../contract/products/photo-recognition.ts';
import {
  DIRECTION_FIELDS,
  type ProductData,
  type ProductFact,
  type ProductOptions,
  type Qualification,
  type RemovedSku,
  type Workflow,
} from '../../../contract/products/preparation.ts';
import type { PricingRule } from '../../../contract/skus/skus-from-tables.ts';
import { refuse } from '../../../platform/refusal.ts';
import { requireFewFacts } from '../facts.ts';

/**
 * A check answers yes or no, and the refusal is thrown by `readData`. This lets checks be nested
 * freely.
 */
type Check = (value: unknown) => boolean;

const MOST_REMOVED = 100;
export const MOST_DIRECTIONS = 12;
/** In UTF-16 units. */
export const LONGEST_DIRECTION = 500;
/** In UTF-16 units of its JSON. */
const LONGEST_WORKFLOW = 5000;
/**
 * Steps run from 0 to this one, so 4 passes and 5 doesn't.
 */
const LAST_STEP = 4;

/**
 * This can use `textUpTo` above its declaration because function declarations are hoisted. A
 * `const` arrow there would fail when the module loads.
 */
const text = textUpTo(Number.POSITIVE_INFINITY);
const flag: Check = value => typeof value === 'boolean';
/**
 * Only the type is checked. Text that isn't a number, such as an empty one, passes here.
 */
const amount: Check = value => typeof value === 'string' || typeof value === 'number';

/**
 * The mapping can hold any fields. The limit on the JSON of the whole workflow keeps it small.
 */
const isWorkflow = recordOf<Workflow>({
  // Applying a source table doesn't need one.
  step: optional(step => Number.isInteger(step) && Number(step) >= 0 && Number(step) <= LAST_STEP),
  snapshot: optional(text),
  spu_codes: optional(listOf(text)),
  spu: optional(text),
  mapping: optional(isRecord),
});

const isFact = recordOf<ProductFact>({
  id: text,
  field: text,
  value: text,
  source: text,
  status: oneOf('pending', 'confirmed', 'conflict'),
  sku_ids: optional(listOf(text)),
  requires: optional(text),
  matrix: optional(flag),
});

const MISSING = '缺少核对信息';

/** Each field with the refusal of a value that can't be used. */
const FIELDS: Record<keyof ProductData, [check: Check, refusal: string]> = {
  name: [text, '商品名称格式错误'],
  source: [text, '商品来源格式错误'],
  direction: [text, '商品方向格式错误'],
  direction_fields: [
    value =>
      isRecord(value) &&
      Object.keys(value).every(oneOf(...DIRECTION_FIELDS)) &&
      Object.values(value).every(listOf(textUpTo(LONGEST_DIRECTION), MOST_DIRECTIONS)),
    `商品方向每项最多${MOST_DIRECTIONS}条，每条最多${LONGEST_DIRECTION}字`,
  ],
  workflow: [
    value => isWorkflow(value) && JSON.stringify(value).length <= LONGEST_WORKFLOW,
    '准备步骤格式错误',
  ],
  facts: [listOf(isFact), '事实字段格式错误'],
  options: [
    recordOf<ProductOptions>({
      verified: optional(flag),
      mode: optional(oneOf('operator', 'platform', 'manual')),
      store_id: optional(text),
      signature: optional(text),
      source: optional(text),
      checked_at: optional(text),
      error: optional(text),
      image_intake: optional(recordOf<ImageIntake>({ sku_candidates: optional(listOf(isRecord)) })),
    }),
    MISSING,
  ],
  pricing: [
    recordOf<PricingRule>({
      mode: oneOf('source_plus', 'cost_plus', 'direct'),
      confirmed: optional(flag),
      multiplier: optional(amount),
      source: optional(text),
      fee: optional(amount),
    }),
    MISSING,
  ],
  qualification: [
    recordOf<Qualification>({ status: oneOf('unknown', 'required', 'not_applicable'), source: text }),
    MISSING,
  ],
  removed_skus: [
    listOf(recordOf<RemovedSku>({ id: id => text(id) && id !== '' }), MOST_REMOVED),
    '待保存的删除记录格式错误',
  ],
};

/** The changes of a client. Refuses unknown fields, and values that the program can't use. */
export function readData(data: unknown = {}): ProductData {
  // Missing data counts as no changes, but null is refused. Depth is tested before the field
  // checks and `JSON.stringify` go through the value.
  if (!isRecord(data) || isTooDeep(data)) throw refuse('准备资料格式错误', 400);
  for (const [key, value] of Object.entries(data)) {
    // Only own keys of `FIELDS` count. An inherited name such as `constructor` would otherwise
    // find something that isn't a pair.
    if (!Object.hasOwn(FIELDS, key)) throw refuse('不支持的准备字段', 400);
    const [check, refusal] = FIELDS[key as keyof ProductData];
    // A field that is present but undefined is checked too, so `{ name: undefined }` is refused.
    if (!check(value)) throw refuse(refusal, 400);
  }
  const read: ProductData = data;
  // The facts are counted after the loop, when they are known to be a list. The result is the
  // client's own object, not a copy.
  requireFewFacts(read.facts ?? []);
  return read;
}

function textUpTo(longest: number): Check {
  return value => typeof value === 'string' && value.length <= longest;
}

/**
 * Values are compared without conversion, so '1' doesn't match 1.
 */
function oneOf(...allowed: unknown[]): Check {
  return value => allowed.includes(value);
}

/**
 * Null isn't treated as missing: it goes to the inner check, and `optional(text)` refuses it.
 */
function optional(check: Check): Check {
  return value => value === undefined || check(value);
}

/**
 * The length is compared before the items, so an overlong list is refused without checking them.
 * An empty list passes.
 */
function listOf(check: Check, most = Number.POSITIVE_INFINITY): Check {
  return value => Array.isArray(value) && value.length <= most && value.every(check);
}

/** Other fields can have any value. */
function recordOf<Type>(fields: { [Field in keyof Type]?: Check }): Check {
  // The entries are listed once, when the check is made, and used again for each value.
  const checks: [string, Check][] = Object.entries(fields);
  return value => isRecord(value) && checks.every(([key, check]) => check(value[key]));
}
