import type { ImageFact } from '../../../contract/images/planned-image.ts';
import { factSentences, fitsLine } from '../../../contract/products/fact-pieces.ts';

/** Tables and warnings are read at leisure. One of them may take two lines. */
export const LONGEST_ROW = 40;

/** These fields only repeat what the image is about anyway. */
const PLAIN =
  /^(?:商品|产品|使用|步骤|方法|用法|怎么用|操作|安全|重要|材质|成分|配料|细节|结构|尺寸|尺码|表|规格|参数|包装清单|清单|配件|全套|套餐|套装|内容|适用|对象|状态|对比|注意|小心|事项|提示|提醒|警告|说明)+$/;

/** A text of a fact with what it is about: "厚度：3毫米". Buyers don't see the field. */
export function labelled({ field }: ImageFact, text: string): string {
  const isNamed = text.slice(0, field.length + 1).includes(field);
  return PLAIN.test(field) || isNamed ? text : `${field}：${text}`;
}

/** All that a fact says, in one row of a table. Undefined when it doesn't fit. */
export function rowOf(fact: ImageFact): string | undefined {
  const text = factSentences(fact.value).join('；');
  const row = labelled(fact, text);
  return text !== '' && fitsLine(row, LONGEST_ROW) ? row : undefined;
}
