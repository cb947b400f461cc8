import type { PlanScope } from '../../contract/products/plan.ts';

const SKU_COPY =
  /(?:SKU|规格).{0,12}(?:文案|改写|优化)|(?:优化|改写|修改).{0,12}(?:SKU|规格)(?:文案|展示值|值)?/i;
const NOT_SKU_COPY = /商品经营方案|商品方案|经营方案|(?:SKU|规格)\s*(?:图|的?(?:价格|售价|库存|编码))/i;
const WHOLE_PLAN = /商品经营方案|商品方案|经营方案/;
const TITLE = /(?:只|仅).{0,6}标题|(?:修改|优化|调整).{0,8}(?:本款|当前商品)?标题/;
const IMAGES = /(?:修改|优化|调整|重做).{0,14}(?:主图|详情图?|SKU图|第[一二三四五六七八九十\d]+张图)/i;

/** “标题不用改”, “价格不变”, “怎么改标题”: what the seller wants to keep, or only asks about. */
const NO_WISH =
  /[^，。；、,;？?\n]*(?:不(?=[改换])|不要|不用|不必|无需|(?<![特分个类性级区])别|怎么|怎样|如何|为什么|为啥)[^，。；、,;？?\n]*(?:改|换|动|优化|调整|重做|重写|重画)[^，。；、,;？?\n]*|[^，。；、,;？?\n]*(?:不变|不动)/g;

const TITLE_PART = /标题/;
const IMAGE_PART = /主图|详情图?|SKU图|张图/i;
const PARTS = [TITLE_PART, IMAGE_PART, /描述|属性/];
/** What else a sentence can be about. */
const OTHER_PARTS = /描述|属性|卖点|文案|规格|SKU(?!图)|价|库存|风格/i;

/** Whether the seller wants the texts of the SKUs to be written anew. */
export function isSkuCopyInstruction(text: string): boolean {
  const wish = text.replace(NO_WISH, '');
  return SKU_COPY.test(wish) && !NOT_SKU_COPY.test(wish);
}

/** Whether an instruction is about the plan of a product. */
export function isProductPlanInstruction(text: string): boolean {
  return WHOLE_PLAN.test(text) || productInstructionScope(text) !== 'full';
}

/**
 * An instruction without the names of these products. Words of a name like “标题贴纸” mean no part of a plan, and a long name
 * would stand between the words that belong together. All in small letters, as many sellers type.
 */
export function withoutNames(text: string, names: readonly string[]): string {
  const longestFirst = names
    .filter(Boolean)
    .map(name => name.toLowerCase())
    .toSorted((one, other) => other.length - one.length);
  return longestFirst.reduce((rest, name) => rest.replaceAll(name, '本款'), text.toLowerCase());
}

/** The part of a plan that an instruction is about. */
export function productInstructionScope(text: string): PlanScope {
  const wish = text.replace(NO_WISH, '');
  if (isSkuCopyInstruction(wish)) return 'sku_copy';
  if (TITLE.test(wish)) return 'title';
  if (IMAGES.test(wish)) return 'images';
  const namesSeveral = PARTS.filter(part => part.test(wish)).length > 1;
  if (WHOLE_PLAN.test(wish) || namesSeveral || OTHER_PARTS.test(wish)) return 'full';
  // “标题太长了，改短一点” begins with the part that it is about, if not with a greeting.
  const first = wish.split(/[，。；、,;！!？?\n]/).find(clause => clause.trim().length > 2) ?? '';
  if (TITLE_PART.test(first)) return 'title';
  return IMAGE_PART.test(first) ? 'images' : 'full';
}
