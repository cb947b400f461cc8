import type { ImageRole } from '../../../contract/image-suite.ts';
import type { Messages } from './messages.ts';
import { ROLE_LABELS, type Topic } from './roles.ts';

/** An example of what the seller can add. */
const EXAMPLES: Record<Topic | 'benefit', string> = {
  benefit: '特点“可折叠”',
  detail: '商品细节“双线包边”，并附一张局部照片',
  material: '材质“PP塑料”',
  usage: '用途“后备箱收纳”',
  steps: '使用步骤“撕下背膜”',
  dimensions: '尺寸“长30厘米”',
  specification: '规格“每包20片”',
  structure: '结构“双侧卡扣”',
  compatibility: '适配对象“13寸笔记本”',
  package: '包装清单“收纳箱1个”',
  comparison: '状态对比“折叠后高度8厘米”',
  notice: '注意事项“避免高温”',
};

/** Why an image waits. The image workbench leads to the facts by the words before the semicolon. */
export function missingFacts(role: ImageRole, { unreadable, topics, points, features }: Messages): string {
  const reason = unreadable.find(text => text.role === role)?.reason;
  if (reason) return reason;
  const known = role === 'benefit' ? [...points, ...features] : (topics[role as Topic] ?? []);
  const used = known.length > 0 ? '，已有的都用在其他图上了' : '';
  const example = EXAMPLES[role as Topic] ?? EXAMPLES.benefit;
  return `缺少${ROLE_LABELS[role]}的商品事实或真实素材${used}；请补充当前商品的确认事实或营销资料，例如${example}`;
}
