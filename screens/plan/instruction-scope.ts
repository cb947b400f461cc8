import type { PlanScope } from '../../contract/product-plan.ts';

const SKU_COPY =
  /(?:SKU|规格).{0,12}(?:文案|改写|优化)|(?:优化|改写|修改).{0,12}(?:SKU|规格)(?:文案|展示值|值)?/i;
const NOT_SKU_COPY =
  /商品经营方案|商品方案|经营方案|(?:SKU|规格)\s*图|(?:修改|设置|更新).{0,8}(?:SKU|规格)\s*(?:价格|售价|库存|编码)/i;
const WHOLE_PLAN = /商品经营方案|商品方案|经营方案/;
const TITLE = /(?:只|仅).{0,6}标题|(?:修改|优化|调整).{0,8}(?:本款|当前商品)?标题/;
const IMAGES = /(?:修改|优化|调整|重做).{0,14}(?:主图|详情图?|SKU图|第[一二三四五六七八九十\d]+张图)/i;
/** “把标题改短一点”, “改一下标题” */
const TITLE_IN_SPEECH = /标题[^，。；、,;\s]{0,4}(?:改|换|缩短|重写)|(?:改|换|重写)[^，。；、,;]{0,8}标题/;
const IMAGES_IN_SPEECH =
  /(?:主图|详情图|SKU图|第[一二三四五六七八九十\d]+张图)[^，。；、,;\s]{0,4}(?:改|换|重做|重画)/i;
/** “标题不要改” names a part that stays as it is. */
const KEPT =
  /[^，。；、,;\s]*(?:不|勿|无需|(?<![特分])别)[要用必需能再]{0,2}(?:修|更|调|优|重|改|换|动|变)[^，。；、,;\s]*/g;
const PARTS = [/标题/, /主图|详情图|SKU图|张图/i, /描述|属性/];

/** Whether the seller wants the texts of the SKUs to be written anew. */
export function isSkuCopyInstruction(text: string): boolean {
  return SKU_COPY.test(text) && !NOT_SKU_COPY.test(text);
}

/** Whether an instruction is about the plan of a product. */
export function isProductPlanInstruction(text: string): boolean {
  return WHOLE_PLAN.test(text) || productInstructionScope(text) !== 'full';
}

/** The part of a plan that an instruction is about. */
export function productInstructionScope(text: string): PlanScope {
  const wish = text.replace(KEPT, '');
  if (isSkuCopyInstruction(wish)) return 'sku_copy';
  if (TITLE.test(wish)) return 'title';
  if (IMAGES.test(wish)) return 'images';
  const namesSeveral = PARTS.filter(part => part.test(wish)).length > 1;
  if (WHOLE_PLAN.test(wish) || namesSeveral) return 'full';
  if (TITLE_IN_SPEECH.test(wish)) return 'title';
  return IMAGES_IN_SPEECH.test(wish) ? 'images' : 'full';
}
