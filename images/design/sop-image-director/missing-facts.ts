import type { ImageRole, ImageSlot } from '../../../contract/images/planned-image.ts';
import type { Topic } from './fact-topics.ts';
import type { Messages } from './messages.ts';
import { ROLE_LABELS } from './roles.ts';

/** What the seller can do about it. */
const ADVICE: Record<Topic | 'benefit', string> = {
  benefit: '写一条“特点”',
  detail: '上传一张局部照片，并写明拍的是哪里',
  material: '写一种“材质”或“成分”',
  usage: '写一种“用途”',
  steps: '写一个“使用步骤”',
  dimensions: '写一个“尺寸”，带上单位',
  specification: '写一项“规格”，带上单位',
  structure: '写一处“结构”，例如提手或接口',
  compatibility: '写一种“适用对象”',
  package: '写一件“包装清单”里的东西，带上数量',
  comparison: '写一组“状态对比”，例如折叠前后的高度',
  notice: '写一条“注意事项”',
};

/** What an image waits for. The image workbench leads to the facts by the words before the colon. */
export function missingFacts(
  role: ImageRole,
  { unreadable, topics, points, features }: Messages,
  /** Those of the same kind. One fact can fill a main image and a detail image. */
  images: ImageSlot[],
): string {
  const about = role === 'marketing_hero' ? 'benefit' : role;
  const reason = unreadable.find(text => text.role === about)?.reason;
  if (reason) return reason;
  const known = about === 'benefit' ? [...points, ...features] : (topics[role as Topic] ?? []);
  const advice = ADVICE[role as Topic] ?? ADVICE.benefit;
  const isAsked = images.some(({ needs_processing }) => needs_processing?.includes(advice));
  const again = known.length > 0 || isAsked ? '再' : '';
  const other = advice === ADVICE.benefit ? '' : '，或用一条新的“特点”代替';
  return `缺少${ROLE_LABELS[role]}的商品事实或真实素材：${again}${advice}${other}`;
}
