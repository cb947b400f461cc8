import { config } from './config.ts';
import { expectedLines } from './read-texts.ts';
import type { EditWish, PlannedSlot, SetRecord } from './set-record.ts';

/** What the model is told that makes an image for the first time. `issues` is what was wrong with the one before. */
export function newImagePrompt({ input, plan }: SetRecord, slot: PlannedSlot, issues: string[]): string {
  const { name, facts, form, image_intake } = input;
  const { title, subtitle, size_relation, size_proportions, relations, role, layout, scene } = slot;
  const { confirmed, value: appearance } = image_intake.appearance;
  const labels = slot.labels.map(({ text }) => text);
  return [
    config.fixed_prompt,
    '用途对象名称必须与资料中的用途对象完全一致；例如资料写排插时只能展示带真实电源线的排插，不得替换成墙上固定插座或其他同类物体。',
    config.style_prompt,
    ...rulesOf(plan),
    `商品资料：${JSON.stringify({ name, facts, skus: form.skus, ...(confirmed && { appearance }) })}`,
    `职责：${role}`,
    `版式：${layout}`,
    scene,
    `大小关系：${size_relation}`,
    `大小比例：${JSON.stringify(size_proportions)}`,
    `照片关系：${JSON.stringify(relations)}`,
    `操作标签（有则必须原样出现 不自动编号）：${JSON.stringify(labels)}`,
    `图上文字：${JSON.stringify({ title, subtitle, labels })}，每句原样出现一次，不加其他文字。`,
    `上一张图需要避免的问题：${JSON.stringify(issues)}`,
  ].join('\n');
}

/** Picture 2 is the image that is repaired. */
export function repairPrompt({ plan }: SetRecord, slot: PlannedSlot, issues: string[]): string {
  return [
    config.fixed_prompt,
    config.style_prompt,
    `图2是当前待修图。只修以下问题，其余画面文字保持：${JSON.stringify(issues)}`,
    `必须保留或恢复全部图中文字 每句仅一次：${JSON.stringify(expectedLines(slot))}`,
    `原场景及大小关系：${slot.scene} ${slot.size_relation}`,
    ...rulesOf(plan),
  ].join('\n');
}

/** What the seller wants changed in an image, which is picture 2. */
export function editPrompt({ instruction, region }: EditWish): string {
  const place = region ? `${regionText(region)}的` : '';
  return [
    config.fixed_prompt,
    config.style_prompt,
    '图2是当前图片。',
    `只修改${place}：${instruction}`,
    '其余画面、文字和商品保持不变。',
  ].join('\n');
}

/** Where a part of an image is, by its upper left corner. */
function regionText({ x, y, width, height }: NonNullable<EditWish['region']>): string {
  const across = x < 0.33 ? '左' : x > 0.66 ? '右' : '中';
  const down = y < 0.33 ? '上' : y > 0.66 ? '下' : '中';
  return `画面${down}${across}区域（归一化框 x=${x}，y=${y}，宽=${width}，高=${height}）`;
}

function rulesOf(plan: SetRecord['plan']): string[] {
  return (plan?.rules ?? []).flatMap(id => config.rules.find(rule => rule.id === id)?.prompt ?? []);
}
