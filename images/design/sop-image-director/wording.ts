/*
 * Turns a message into the Chinese wording of an image's brief. `wordingOf` joins a lead-in with
 * the picture from `pictureOf` and adds the rules for product, text and evidence, or gives
 * placeholders while there is no message. `detailTask` and `substituteTask` say what the image
 * helps to decide, for detail images and for main images that stand in for another. The functions
 * keep no state, so the same input leads through the same branches.
 */
import type { ImageDesign, ImageKind, ImageRole } from '../../../contract/image-suite.ts';
import { actionIn } from './claims.ts';
import { isName, type Message } from './messages.ts';
import { pictureOf } from './pictures.ts';
import { ROLE_LABELS, type Topic } from './roles.ts';

/** How a detail image about a topic introduces it, and what the buyer learns. */
export const DETAIL_TOPICS: Record<Topic | 'benefit', { title: string; goal: string }> = {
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

export interface Wording {
  visual_goal: string;
  pte: NonNullable<ImageDesign['pte']>;
}

/** What an image has to show, in the words of somebody who briefs a photographer. */
export function wordingOf(kind: ImageKind, order: number, role: ImageRole, message?: Message): Wording {
  // Nothing is known about the image yet, so the brief names its place or role and leaves picture,
  // text and evidence open.
  if (!message) {
    const visual_goal = `${leadIn(kind, order, role)}等资料补齐后再定画面`;
    const pte = {
      product: '商品照片已有，画面待定',
      text: '文字等资料补齐后再写',
      evidence: '待补充确认事实',
    };
    return { visual_goal, pte };
  }
  // The first line stands in for a missing subject. With no lines either, the subject is empty.
  const { lines, subject = lines[0] ?? '' } = message;
  return {
    visual_goal: leadIn(kind, order, role, subject) + pictureOf(kind, order, role, message, subject),
    pte: pteOf(role, message, subject),
  };
}

function leadIn(kind: ImageKind, order: number, role: ImageRole, subject?: string): string {
  // A usage image with a subject is led in by that subject, for example `以“挂相框”为画面内容：`. With a
  // missing or empty subject it falls through to the rules for other roles.
  if (role === 'usage' && subject) return `${kind === 'detail' ? '详情以' : '以'}“${subject}”为画面内容：`;
  // The order matters for detail images only: the third one begins with `详情第3步：`.
  if (kind === 'detail') return `详情第${order}步：`;
  return LEADERLESS.includes(role) ? '' : `以${ROLE_LABELS[role]}为重点：`;
}

/** Their pictures name the subject themselves. */
const LEADERLESS: ImageRole[] = ['hero', 'marketing_hero', 'benefit', 'steps', 'sku'];

/** What has to be right about the product, and how the picture proves the text. */
const PROOFS: Record<ImageRole, [string, string]> = {
  hero: ['外形、颜色、印字和件数与照片一致', '以这件商品的照片为准'],
  sku: ['外形、颜色、印字和件数与照片一致', '以这件商品的照片为准'],
  marketing_hero: ['商品是画面里最大、最清楚的东西', '文字所说的好处从画面本身看得出来'],
  benefit: ['和卖点有关的地方没有被手或字挡住', '可见证据与卖点文字对应，不模拟性能测试'],
  usage: ['真实商品主体和用途对象同时清晰可辨', ''],
  material: ['用料的颜色和光泽与照片一致', '写到的用料在画面里都找得到'],
  detail: ['局部连着主体，看得出是同一件商品', '文字所说的地方没有被手或字挡住'],
  dimensions: ['商品摆正，长宽比例不变形', '数字清楚，不指向没写到的地方'],
  specification: ['商品上的印字和刻度照原样', '参数和实物放在一起看得懂'],
  steps: ['每一步里的商品都看得清', '看画面就知道怎么做'],
  structure: ['连接处完整露出', '不拆开也看得懂怎样连在一起'],
  compatibility: ['商品和对象都完整可辨', '看得出商品适合它'],
  package: ['每件物品都完整露出', '名称和件数一一对得上清单'],
  comparison: ['每个状态里都是同一件商品', '除了所说的不同，其他都一样'],
  notice: ['商品是平常使用的样子', '提醒写全，买之前就看得到'],
};

const WHOLE = ['商品从头到尾都看得见', '没有一处被裁掉或挡住'] as const;

function pteOf(role: ImageRole, { lines, facts }: Message, subject: string): Wording['pte'] {
  const text = `“${subject}”`;
  // Facts that are just the product's name give the picture nothing to prove, so the rule is that
  // the whole product can be seen, whatever the role.
  const [product, evidence] = isName(facts) ? WHOLE : PROOFS[role];
  const rule = lines.length === 0 ? '画面不加文字' : '只写给定的文字，每条一遍，不压住商品';
  // The table has no evidence for usage because it is built here from the subject. With several
  // lines the general rule for texts applies, since naming one subject would leave out the others.
  if (role === 'usage')
    return {
      product,
      text: lines.length === 1 ? `用途只写${text}` : rule,
      evidence: `${text}从画面里就看得出来`,
    };
  // A selling point that tells an action needs the action or its result in the picture. Other
  // points go on to the proofs in the table.
  if (role === 'benefit' && actionIn(subject))
    return {
      product: '真实商品与动作对象清晰可辨',
      text: lines.length === 1 ? `只显示已确认动作：${subject}` : rule,
      evidence: '动作或它的结果在画面里看得清',
    };
  return { product, text: rule, evidence };
}

/** What a detail image helps to decide. */
export function detailTask({ role, lines, facts }: Message): Task {
  const text = listed(lines, role);
  // A detail image that has just the name gets a fixed task, because a title with the name behind
  // it would say nothing about a detail.
  if (role === 'detail' && isName(facts)) return { task: '认识商品', text_goal: '让用户看清商品全貌' };
  // Roles that aren't topics, such as `hero`, have no entry and are worded like a local detail.
  const { title, goal } = DETAIL_TOPICS[role as Topic] ?? DETAIL_TOPICS.detail;
  return { task: `${title}：${text}`, text_goal: role === 'benefit' ? goal : `${goal}（${text}）` };
}

/** What a main image helps to decide when it stands in for another one. */
export function substituteTask({ role, lines, facts, point }: Message): Task {
  const text = listed(lines);
  // An action decides the task even if the message comes from a selling point or a fact. Otherwise
  // a point, or a message without facts, is worded as a selling point, and a fact by its field:
  // `用实物说明材质：PU胶`.
  const isAction = role === 'benefit' && actionIn(text) !== undefined;
  const task = point || !facts[0] ? `确认卖点：${text}` : `用实物说明${facts[0].field}：${text}`;
  return { task: isAction ? `动作演示：${text}` : task, text_goal: '核对当前商品已有资料' };
}

function listed([first = '', ...others]: string[], role?: ImageRole): string {
  // Names the first line and counts them all, the first included: three steps that begin with
  // `擦净墙面` become `擦净墙面等3步`, and three lines of another role end in `等3项`. One line stands alone,
  // and no lines give an empty text.
  return others.length > 0 ? `${first}等${others.length + 1}${role === 'steps' ? '步' : '项'}` : first;
}
