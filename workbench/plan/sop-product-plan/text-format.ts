import { isFilled, isRecord, isTooDeep } from '../../../contract/payload.ts';
import type { CopySkill, CopyValues } from '../../../contract/products/listing-texts.ts';
import { refuse } from '../../../platform/refusal.ts';

type Entry = Record<string, unknown>;

/** In UTF-16 units. */
const LONGEST_DESCRIPTION = 20_000;

/** Each skill with what its text must be like, and the refusal of any other value. */
const FORMS: Record<CopySkill, [fits: (value: unknown) => boolean, refusal: string]> = {
  title: [isFilled, '标题不能为空'],
  selling_points: [listOf(point => isText(point.text) && hasFactIds(point)), '卖点候选格式无效'],
  sku_copy: [
    listOf(row => [row.id, row.value1, row.value2].every(isText) && hasFactIds(row)),
    'SKU文案候选格式无效',
  ],
  description: [value => isText(value) && value.trim().length <= LONGEST_DESCRIPTION, '商品描述候选格式无效'],
  audiences: [
    listOf(({ description, status }) => isText(description) && status === 'hypothesis'),
    '人群候选格式无效',
  ],
};

/** A text that can be used for a skill: a copy, with the blanks around it removed. */
export function copyValue<Skill extends CopySkill>(value: unknown, skill: Skill): CopyValues[Skill] {
  const [fits, refusal] = FORMS[skill];
  if (!fits(value)) throw refuse(refusal, 400);
  return (isText(value) ? value.trim() : (value as Entry[]).map(withFactIds)) as CopyValues[Skill];
}

function withFactIds(entry: Entry): Entry {
  return structuredClone({ ...entry, fact_ids: entry.fact_ids ?? [] });
}

function listOf(fits: (entry: Entry) => boolean): (value: unknown) => boolean {
  return value =>
    Array.isArray(value) && !isTooDeep(value) && value.every(entry => isRecord(entry) && fits(entry));
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function hasFactIds({ fact_ids = [] }: Entry): boolean {
  return Array.isArray(fact_ids) && fact_ids.every(isText);
}
