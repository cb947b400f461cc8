import type { ImageRole } from '../../../contract/image-suite.ts';
import type { Messages } from './messages.ts';
import { ROLE_LABELS, type Topic } from './roles.ts';

/** What the seller can do about it. */
const ADVICE: Record<Topic | 'benefit', string> = {
  benefit: '在“特点”里写一条买家用得上的好处',
  detail: '上传一张局部照片，并写明拍的是哪里',
  material: '写明“材质”',
  usage: '写明“用途”，一处写一个',
  steps: '按先后写“使用步骤”',
  dimensions: '写明“尺寸”，带上单位',
  specification: '写明“规格”，带上单位',
  structure: '在“结构”里写明由哪几部分组成',
  compatibility: '在“适配”里写明能配什么用',
  package: '在“包装清单”里逐件写名称和数量',
  comparison: '在“状态对比”里写明前后有什么不同',
  notice: '写明“注意事项”',
};

/** Why an image waits. The image workbench leads to the facts by the words before the semicolon. */
export function missingFacts(role: ImageRole, { unreadable, topics, points, features }: Messages): string {
  const about = role === 'marketing_hero' ? 'benefit' : role;
  const reason = unreadable.find(text => text.role === about)?.reason;
  if (reason) return reason;
  const known = about === 'benefit' ? [...points, ...features] : (topics[role as Topic] ?? []);
  const used = known.length > 0 ? '，已有的都用在其他图上了' : '';
  const advice = ADVICE[role as Topic] ?? ADVICE.benefit;
  return `缺少${ROLE_LABELS[role]}的商品事实或真实素材${used}；请补充当前商品的确认事实或营销资料：${advice}`;
}
