/*
 * Words the brief of an image: what the picture shows, what must hold for product, text and
 * evidence, and which decision of the buyer it serves. The role of the message picks the wording,
 * and its first line is quoted where a text is needed. A first line that names an action changes
 * the wording of a benefit. Everything is worked out from the arguments, so the same message gives
 * the same words.
 */
import type { ImageDesign } from '../../../contract/images/designs.ts';
import type { ImageKind, ImageRole } from '../../../contract/images/planned-image.ts';
import { actionIn } from './claims.ts';
import type { Topic } from './fact-topics.ts';
import { isName, type Message } from './messages.ts';
import { pictureOf } from './pictures.ts';
import { ROLE_LABELS } from './roles.ts';

/** How a detail image about a topic introduces it, and what the buyer learns. */
const DETAIL_TOPICS: Record<Topic | 'benefit', { title: string; goal: string }> = {
  benefit: { title: '核心卖点', goal: '让用户理解一个确认卖点的价值' },
  material: { title: '材质做工', goal: '让用户看见材质或做工细节' },
  detail: { title: '局部细节', goal: '让用户看清凑近才看得到的地方' },
  usage: { title: '使用场景', goal: '让用户判断自己用不用得上' },
  steps: { title: '使用动作', goal: '让用户理解一个确认动作及其结果关系' },
  dimensions: { title: '尺寸关系', goal: '让用户判断尺寸与空间关系' },
  specification: { title: ROLE_LABELS.specification, goal: '让用户核对规格是不是自己要的' },
  structure: { title: '商品结构', goal: '让用户看懂各部分怎样连在一起' },
  compatibility: { title: '适用对象', goal: '让用户确认适用对象边界' },
  package: { title: '包装清单', goal: '让用户知道收到的包裹里有什么' },
  comparison: { title: '状态对比', goal: '让用户理解已确认状态差异' },
  notice: { title: '注意事项', goal: '让用户消除已确认疑虑' },
};

export interface Task {
  task: string;
  text_goal: string;
}

interface Wording {
  visual_goal: string;
  pte: NonNullable<ImageDesign['pte']>;
}

/** What an image has to show, in the words of somebody who briefs a photographer. */
export function wordingOf(kind: ImageKind, order: number, role: ImageRole, message?: Message): Wording {
  // Without a message there is nothing to show yet, so the wording only says what is awaited.
  if (!message) {
    const pte = {
      product: '商品照片已有，画面待定',
      text: '文字等资料补齐后再写',
      evidence: '待补充确认事实',
    };
    return { visual_goal: '等资料补齐后再定画面', pte };
  }
  return { visual_goal: pictureOf(kind, order, role, message), pte: pteOf(role, message) };
}

function pteOf(role: ImageRole, { lines }: Message): Wording['pte'] {
  // Undefined when the message has no lines; the picture then goes without text.
  const [first] = lines;
  const pte = {
    product: '外形、颜色和印字与照片一致',
    text: first ? '只写给定的文字，每条一遍，不压住商品' : '画面不加文字',
    evidence: '看得见的都与照片和事实一致',
  };
  // From here on a role replaces only the parts that differ for it; the rest of the common wording
  // stays.
  if (role === 'usage') return { ...pte, product: '真实商品主体和用途对象同时清晰可辨' };
  if (role !== 'benefit') return pte;
  const evidence = '可见证据与卖点文字对应，不模拟性能测试';
  return first && actionIn(first)
    ? { product: '真实商品与动作对象清晰可辨', text: `只显示已确认动作：${first}`, evidence }
    : { ...pte, evidence };
}

/** What a detail image helps to decide. */
export function detailTask({ role, lines, facts }: Message): Task {
  const text = listed(lines, role);
  // Tested before the table, because a product name shares the role 'detail' with close-ups but
  // needs a view of the whole product.
  if (role === 'detail' && isName(facts)) return { task: '认识商品', text_goal: '让用户看清商品全貌' };
  // A role without an entry of its own is treated as a close-up.
  const { title, goal } = DETAIL_TOPICS[role as Topic] ?? DETAIL_TOPICS.detail;
  return { task: `${title}：${text}`, text_goal: role === 'benefit' ? goal : `${goal}（${text}）` };
}

/** What a main image helps to decide when it stands in for another one. */
export function substituteTask({ role, lines, facts, point }: Message): Task {
  const text = listed(lines);
  const isAction = role === 'benefit' && actionIn(text) !== undefined;
  // The facts may be empty; the field is then undefined and the task speaks of a selling point.
  const [{ field } = {}] = facts;
  // The field is already named in front, so it is cut from the text: 材质：PU胶 gives 用实物说明材质：PU胶.
  const task =
    point || !field ? `确认卖点：${text}` : `用实物说明${field}：${text.replace(`${field}：`, '')}`;
  return { task: isAction ? `动作演示：${text}` : task, text_goal: '核对当前商品已有资料' };
}

/**
 * Three lines that start with 擦净墙面 become 擦净墙面等3步 for steps and 擦净墙面等3项 otherwise; a single line
 * stays as it is.
 */
function listed([first = '', ...others]: string[], role?: ImageRole): string {
  return others.length > 0 ? `${first}等${others.length + 1}${role === 'steps' ? '步' : '项'}` : first;
}
