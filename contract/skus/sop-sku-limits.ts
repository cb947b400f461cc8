import { LONGEST_SPEC_VALUE } from '../limits.ts';
import type { DraftForm } from '../listings/drafts.ts';
import { isRecord } from '../payload.ts';
import type { SkuDimension, SkuValues } from './texts.ts';

/** The two texts of a SKU. */
export const DIMENSIONS = ['value1', 'value2'] as const;

/** How a marketplace counts the length of a text. */
export type CountingMethod = 'unicode' | 'utf16' | 'utf8' | 'weighted';

/** A limit of the marketplace for one of a SKU's two texts, as the seller found it. */
export interface SkuTextLimit {
  max: number;
  method: CountingMethod;
  /** Where the seller found it. */
  evidence: string;
  source: string;
}

/** The marketplace's limits for the texts of a draft's SKUs. They hold only for the store and category in `scope`. */
export interface SkuTextRules {
  version: 1;
  platform: string;
  limits: { value1: SkuTextLimit; value2: SkuTextLimit | null };
  scope: string[];
  applied_values: SkuValues[];
  confirmed_at: string;
  source: string;
}

export interface LengthCheck {
  known: true;
  /** The marketplace's limits are known, too. */
  platform_known: boolean;
  checks: TextCheck[];
  can_apply: boolean;
  notice: string;
}

export interface TextCheck {
  id: string;
  dimension: SkuDimension;
  value: string;
  prohibited: boolean;
  used: number;
  max: number;
  method: 'unicode';
  over: number;
  source: string;
  platform_max: number | null;
  platform_used: number | null;
  platform_over: number;
  platform_method: CountingMethod | null;
  known: true;
}

/** How much may be added to the longest text of a dimension. */
export interface LengthBudget {
  dimension: SkuDimension;
  method: 'unicode';
  max: number;
  remaining: number;
  source: string;
  platform_remaining: number | null;
  platform_rule: SkuTextLimit | null;
}

const LARGEST_LIMIT = 10_000;
const LONGEST_EVIDENCE = 2000;
const NOTICE =
  '每条SKU每维最终值按用户暂定30个Unicode字符；不是官方30字标准。已登记且适用的更严平台限制同时执行。';

/** Characters that nobody sees: control characters, zero-width ones, and those that turn the direction of a text. */
const INVISIBLE = /[\p{Cc}\u200B-\u200F\u202A-\u202E\u2066-\u2069]/u;

/** SKUs that are no goods, such as "补差价 5元". */
const PLACEHOLDER =
  /^(?:勿拍|无货|邮费|运费|定金|订金|补差价|赠品|换购)(?:专拍|补拍|链接|补差|差价|勿拍|无货|\s|[\d.元])*$/;

/** Words that say something about the goods themselves: how many, how large, what of. Only a SKU's own text may say it. */
const FACTUAL =
  /[\d０-９]|[一二两三四五六七八九十百][件只个条支套包双瓶盒袋片张对卷桶罐]装|材质|型号|尺寸|尺码|容量|装数|赠品|赠送|配件|含盖|无盖|带盖|密封|防水|食品级|纯棉|不锈钢/;

/** The length of a single character. */
const LENGTHS: Record<CountingMethod, (character: string) => number> = {
  unicode: () => 1,
  utf16: character => character.length,
  utf8: character => new TextEncoder().encode(character).length,
  weighted: character => (character < '\u0080' ? 1 : 2),
};

/** Whether a text may not be a SKU's, however short it is. */
export function forbidden(text: string): boolean {
  return INVISIBLE.test(text) || PLACEHOLDER.test(text.trim());
}

export function statesFact(words: string): boolean {
  return FACTUAL.test(words);
}

export function count(text: unknown, method: string): number {
  const lengthOf = isMethod(method) ? LENGTHS[method] : LENGTHS.unicode;
  let length = 0;
  for (const character of String(text)) length += lengthOf(character);
  return length;
}

/** What the marketplace's limits depend on. */
export function scope(form: DraftForm): string[] {
  const { store_id, category1, category2, category3, spec1, spec2 } = form;
  return [store_id, category1, category2, category3, spec1, spec2].map(text => text || '');
}

export function values(form: DraftForm): SkuValues[] {
  return (form.skus ?? []).map(({ id, value1, value2 }) => ({
    id,
    value1: value1 ?? '',
    value2: value2 ?? '',
  }));
}

/** Whether the marketplace's limits in a draft were confirmed for its present store, category and specifications. */
export function valid(form: DraftForm): boolean {
  return knownRules(form) !== undefined;
}

/** The marketplace's limits as the seller has entered them, for the draft as it is. */
export function confirm(form: DraftForm, request: { limits?: unknown }): SkuTextRules {
  const { store_id, category1, category2, spec1, spec2 } = form;
  if (!store_id || !category1 || !category2 || !spec1) throw new Error('先选择本商品店铺、类目和规格类型');
  return {
    version: 1,
    platform: '拼多多',
    limits: {
      value1: enteredLimit(request.limits, 'value1'),
      value2: spec2 ? enteredLimit(request.limits, 'value2') : null,
    },
    scope: scope(form),
    applied_values: values(form),
    confirmed_at: new Date().toISOString(),
    source: '用户登记的平台规则',
  };
}

/** Measures SKU texts against all limits. It never fails: a text that is too long is a part of the result. */
export function report(form: DraftForm, rows: readonly SkuValues[] = values(form)): LengthCheck {
  const rules = knownRules(form);
  const checks = rows.flatMap(row =>
    DIMENSIONS.filter(dimension => dimension === 'value1' || form.spec2 || row.value2).map(dimension =>
      checkText(row, dimension, rules?.limits[dimension] ?? null),
    ),
  );
  const passes = ({ over, platform_over, prohibited }: TextCheck) =>
    over === 0 && platform_over === 0 && !prohibited;
  return {
    known: true,
    platform_known: rules !== undefined,
    checks,
    can_apply: checks.length > 0 && checks.every(passes),
    notice: NOTICE,
  };
}

/** How much can be added to every SKU's text. The rows have the texts without anything added. */
export function budget(form: DraftForm, rows: readonly SkuValues[], dimension: unknown): LengthBudget {
  if (dimension !== 'value1' && dimension !== 'value2') throw new Error('请选择要添加文案的规格');
  const texts = rows.map(row => row[dimension] ?? '');
  if (texts.length === 0 || texts.includes('')) throw new Error('有SKU还没有填写这一规格，请先填写完整');
  const rule = knownRules(form)?.limits[dimension] ?? null;
  const left = (max: number, method: CountingMethod) =>
    Math.min(...texts.map(text => max - count(text, method)));
  const remaining = left(LONGEST_SPEC_VALUE, 'unicode');
  const platform_remaining = rule && left(rule.max, rule.method);
  if (remaining < 0 || (platform_remaining ?? 0) < 0)
    throw new Error('原规格本身已超限，保留原容量数量单位，先核对可区分的合法映射');
  return {
    dimension,
    method: 'unicode',
    max: LONGEST_SPEC_VALUE,
    remaining,
    source: '用户暂定上限30，非官方限值',
    platform_remaining,
    platform_rule: rule,
  };
}

function knownRules(form: DraftForm): SkuTextRules | undefined {
  const rules = form.sku_text_rules;
  return rules && JSON.stringify(rules.scope) === JSON.stringify(scope(form)) ? rules : undefined;
}

function enteredLimit(limits: unknown, dimension: SkuDimension): SkuTextLimit {
  const limit = isRecord(limits) ? limits[dimension] : undefined;
  const { max, method, evidence } = isRecord(limit) ? limit : {};
  if (
    !Number.isInteger(max) ||
    Number(max) < 1 ||
    Number(max) > LARGEST_LIMIT ||
    !isMethod(method) ||
    typeof evidence !== 'string' ||
    !evidence.trim() ||
    evidence.length > LONGEST_EVIDENCE
  )
    throw new Error('填写每维实际规则上限、计数方式及来源依据；未知不能按20或80替代');
  return { max: Number(max), method, evidence: evidence.trim(), source: '用户登记' };
}

function checkText(row: SkuValues, dimension: SkuDimension, limit: SkuTextLimit | null): TextCheck {
  const value = row[dimension] ?? '';
  const used = count(value, 'unicode');
  const platform_used = limit && count(value, limit.method);
  return {
    id: row.id,
    dimension,
    value,
    prohibited: forbidden(value),
    used,
    max: LONGEST_SPEC_VALUE,
    method: 'unicode',
    over: Math.max(0, used - LONGEST_SPEC_VALUE),
    source: '用户暂定上限，非官方限值',
    platform_max: limit?.max ?? null,
    platform_used,
    platform_over: limit ? Math.max(0, (platform_used ?? 0) - limit.max) : 0,
    platform_method: limit?.method ?? null,
    known: true,
  };
}

function isMethod(method: unknown): method is CountingMethod {
  return typeof method === 'string' && Object.hasOwn(LENGTHS, method);
}
