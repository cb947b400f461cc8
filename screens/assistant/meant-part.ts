import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import type { PlanScope } from '../../contract/products/plan.ts';
import { productName } from '../plan/products.ts';
import { isProductPlanInstruction, productInstructionScope, withoutNames } from '../plan/rewrite-scope.ts';

/** “本款标题改过吗” is for the assistant's program. “改一下标题好吗” is polite. */
export const QUESTION = /(?<![好行以])[吗么呢]\s*$|怎么|怎样|如何|什么|为何|为啥|多少|哪/;

/** “标题为：…” gives the title itself. “标题改成短一点的” only says what it should be like, unless that is in quotation marks. */
const NEW_TITLE = /标题[，,\s]*(?:[改换写设]?[为成]\s*[:：]?|[:：])\s*(.+?)[\s。！!]*$/s;

export const DESCRIPTION = /要|更|一[点些]|[点些长短的字]$|字以?内|像|样|风格|突出|吸引/;

/** “新建商品方案，标题：…” tells about a new product. */
const NEW_PLAN = /[做建写成入](?!的)[^的里]{0,6}方案(?![的里]|标题).*标题/s;

/** The part of a product's plan that an instruction is about. Null when it is about something else. */
export function planScopeOf(text: string, products: readonly JobView[]): PlanScope | null {
  // Its words mean no part of a plan.
  if (givenTitle(text)) return 'title';
  const wish = withoutNames(text, products.map(productName)).replace(/[?？。！!\s]+$/, '');
  return isProductPlanInstruction(wish) && !QUESTION.test(wish) ? productInstructionScope(wish) : null;
}

/** The title that the seller gives word for word. Empty when they leave the words to the program. */
export function givenTitle(text: string): string {
  if (NEW_PLAN.test(text)) return '';
  const [, title = ''] = NEW_TITLE.exec(text) ?? [];
  const [, quoted] = /^[“"‘「]([^”"’」]+)/.exec(title) ?? [];
  // Whoever only says what it should be like needs fewer words.
  const isDescription = DESCRIPTION.test(title) && title.length < TITLE_LENGTH;
  return quoted ?? (isDescription || QUESTION.test(text) ? '' : title);
}
