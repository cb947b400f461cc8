import type { PlanScope } from '../../contract/product-plan.ts';
import { clausesOf, isProductPlanInstruction, productInstructionScope } from '../plan/instruction-scope.ts';

const POLITE =
  '(?:请|麻烦|亲|能不能|能否|可不可以|可以|你?帮我?忙?|给我|我?想要?|我要|再|先|只|仅|顺便|重新|也|都|\\s)*';
/** Names that nobody knows belong to instructions, too: then the seller is asked which product they mean. */
const UNKNOWN = '(?:(?!本款|当前|这[款个]).){1,30}(?=的)';
const PRODUCT = `(?:本款|当前商品|当前任务|当前|这款商品|这个商品|这款|这个|商品|${UNKNOWN})?的?`;
const PART = '(?:标题|主图|详情图?|(?:sku|规格)(?:图|文案|展示值|值)?|第[一二三四五六七八九十\\d]+张图)';
const CHANGE = '(?:修改|改写|改|优化|调整|重做|重写|重画|换|润色|精简|生成|写|想|起)';
const NEW_ONE = '(?:一下|下|一?个|新|的)*';
const WISH = '成|为|到|得|让|突出|加|去|不要|别|更|吧|呗|哈|[好行]吗|一[下点些个张遍]|[\\s:：“"]|$';

/** “修改本款标题”, “给本款重新起个标题” */
const CHANGES_PART = new RegExp(
  `^${POLITE}(?:把|给|为)?${PRODUCT}${POLITE}${CHANGE}${NEW_ONE}${PRODUCT}${PART}(?:${WISH}|和|里)`,
);
/** “把本款标题改短一点”, “标题去掉包邮” */
const HAS_PART_CHANGED = new RegExp(
  `^${POLITE}(?:把|将|给)?${PRODUCT}${PART}里?${POLITE}(?:加上|去掉|删|缩短|${CHANGE}(?:${WISH}|[短长简个下掉了]|好.*[点些看]))`,
);

/** “标题改过吗”, “标题改好了”, “改标题没有用”. “把标题改了” is an order. */
const TALK =
  /[谁哪没]|什么|怎|如何|多少|多久|几|会|还是|影响|算了|好了|(?<![好行])[吗么]$|^(?!.*[把帮]).*[了啦]$|得(?!更|.*[点些])/;
const NO_PLAN = /删|取消|不要/;

/**
 * The part of a product's plan that the seller wants to be changed. Null when they want something else, or several parts at
 * once. A model is paid for what begins here. So a sentence has to be built like an instruction: “修改标题收费” and “标题改过吗”
 * have the same words. All others go to the assistant's program, which can answer them.
 */
export function askedScope(text: string): PlanScope | null {
  // What stands in quotation marks is the name of the product, or the seller's new text.
  const plain = text
    .replaceAll(/[“"「《]本款[”"」》]/g, '本款')
    .replaceAll(/[“"「《][^”"」》]*[”"」》]/g, '“”');
  const asked = new Set(clausesOf(plain).filter(isInstruction).map(productInstructionScope));
  const scope = productInstructionScope(text);
  return asked.size === 1 && asked.has(scope) ? scope : null;
}

function isInstruction(clause: string): boolean {
  if (!isProductPlanInstruction(clause) || TALK.test(clause)) return false;
  if (productInstructionScope(clause) === 'full') return !NO_PLAN.test(clause);
  return CHANGES_PART.test(clause) || HAS_PART_CHANGED.test(clause);
}
