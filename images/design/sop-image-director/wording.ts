import type { ImageDesign, ImageKind, ImageRole } from '../../../contract/image-suite.ts';
import { factPieces } from '../fact-texts.ts';
import { actionIn, isPerformanceClaim, isStateClaim } from './claims.ts';
import type { Message } from './messages.ts';
import { NAME_FIELD, ROLE_LABELS, type Topic } from './roles.ts';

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

/** How a hand does what a text names: first while it does so, then with the result. */
const ACTIONS: Record<string, [string, string]> = {
  裁剪: [
    '剪刀停在剪到一半的位置，切边朝向镜头，剪下的一截就在旁边',
    '剪好的两三段长短不同，并排放着，剪刀搁在一旁',
  ],
  撕下: [
    '手指捏住一角往后揭，揭起的弧度和露出的表面都看得见',
    '已经揭开大半，手还捏着揭起的一头，下面的表面完全露出来',
  ],
  粘贴: ['手掌把商品压向接触面，一端已经贴平，另一端刚要落下', '已经贴好，两根手指正把边缘抹平'],
  安装: ['手正把商品推到位，对接的两边都露在外面', '已经装好，手刚松开，对接的地方没有被挡住'],
  使用: ['手停在使用中途，只占画面一角，商品受力的部位朝向镜头', '刚用完，手还没离开，用过的结果就在旁边'],
};
ACTIONS.贴附 = ACTIONS.粘贴 as [string, string];

type Picture = (text: string) => string;

/**
 * What happens in the picture; where things stand is up to the framework. Main images take the first sentence, detail
 * images the last. Of three, they take turns.
 */
const PICTURES: Record<ImageRole, Picture[]> = {
  hero: [() => '商品正面朝向镜头，完整入画，占画面四分之三；背景纯净浅色，底部一道柔和的自然阴影'],
  marketing_hero: [
    text => `让人一眼看懂${text}：商品占画面一半以上，被左前方的光打亮，身后留一点虚化的使用环境`,
  ],
  benefit: [
    text => `不看字也能看懂${text}：商品正在起作用，起作用的部位朝向镜头，受光最亮`,
    text => `用实物说明${text}：一只手拿稳商品，拇指停在相关部位旁边，不遮住它`,
    text => `让${text}看得见：只留商品和它作用的东西，两者之间没有杂物`,
  ],
  detail: [
    text => `${text}所说的地方最清楚，旁边连着一截主体，看得出它在商品的哪里`,
    text => `手指轻轻点在${text}所说的地方旁边，侧光照出边缘和接缝`,
  ],
  material: [
    text => `光从侧面擦过${text}的表面，纹理和厚薄都看得出，商品轮廓留在画面里`,
    text => `手指轻捏商品边缘，露出${text}的厚度和收口，光从后侧来`,
  ],
  dimensions: [
    () => '商品摆正，每个数字紧挨着它量的地方；没有端点依据就不画尺寸线',
    text => `商品放在平时用它的位置，和周围物体的大小关系真实，${text}写在它量的地方旁边`,
  ],
  specification: [
    () => '每个参数紧跟它说明的部位，不排成表格；商品上的印字照原样保留',
    text => `和${text}有关的部位受光最亮，参数用一条短线连过去，其余部分不标注`,
  ],
  usage: [
    () => '商品放在真正用得上它的位置，和周围物体实际接触，接触处朝向镜头',
    () => '手刚把商品放好、还没离开，周围只留两三件那里常见的东西',
    () => '商品已经在起作用，旁边的东西摆放自然，像有人刚刚用过',
  ],
  steps: [text => `只拍${text}这一步：手停在动作中间，手指落点清楚，做完的部分留在画面里`],
  package: [() => '清单里的物品从大到小平铺，互不遮挡，件数和清单一致，不摆别的东西'],
  structure: [text => `商品转到能看清${text}的角度，连接处不被手和文字挡住，看不见的内部不画`],
  compatibility: [text => `商品和${text}所说的对象摆在一起，接触的地方朝向镜头，不出现别的对象`],
  comparison: [text => `同一件商品的两个状态，角度和光线一致，只有${text}所说的地方不同`],
  notice: [text => `商品照平常的样子放好，旁边留出空处写${text}；不演示错误用法，不画警示符号`],
  sku: [() => '只拍这个规格：颜色、大小和件数照它自己的照片，商品完整入画，四边留白相等'],
};

const NAME = '商品完整入画，微微侧转，正面和厚度一眼看全；除了名称，不写别的';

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
  if (!message) {
    const visual_goal = `${leadIn(kind, order, role)}等资料补齐后再定画面`;
    const pte = {
      product: '商品照片已有，画面待定',
      text: '文字等资料补齐后再写',
      evidence: '待补充确认事实',
    };
    return { visual_goal, pte };
  }
  const subject = message.lines[0] ?? factPieces(message.facts[0]?.value)[0] ?? '';
  return {
    visual_goal: leadIn(kind, order, role, subject) + pictureOf(kind, order, role, message, subject),
    pte: { ...pteOf(role, subject), ...(message.lines.length === 0 && { text: '画面不加文字' }) },
  };
}

function leadIn(kind: ImageKind, order: number, role: ImageRole, subject?: string): string {
  if (role === 'usage' && subject) return `${kind === 'detail' ? '详情以' : '以'}“${subject}”为画面内容：`;
  if (kind === 'detail') return `详情第${order}步：`;
  return LEADERLESS.includes(role) ? '' : `以${ROLE_LABELS[role]}为重点：`;
}

/** Their pictures name the subject themselves. */
const LEADERLESS: ImageRole[] = ['hero', 'marketing_hero', 'benefit', 'sku'];

function pictureOf(
  kind: ImageKind,
  order: number,
  role: ImageRole,
  { facts }: Message,
  subject: string,
): string {
  const text = `“${subject}”`;
  const isMain = kind === 'main';
  const action = ACTIONS[actionIn(subject) ?? '']?.[isMain ? 0 : 1];
  if (role === 'benefit' && isStateClaim(subject))
    return `同一处拍前后两个样子：商品还在时、拿开以后；角度和光线一致，靠表面本身说明${text}`;
  if (role === 'benefit' && action) return `把${text}做给人看：${action}`;
  if (role === 'benefit' && isPerformanceClaim(subject))
    return `和${text}有关的表面、接缝拍清楚，光从侧面来；不泼水、不压重物，不演成测试`;
  if (role === 'steps' && action) return `只拍${text}这一步：${action}`;
  if (role === 'detail' && facts[0]?.field === NAME_FIELD) return NAME;
  const pictures = PICTURES[role];
  const index = pictures.length > 2 ? order % pictures.length : isMain ? 0 : pictures.length - 1;
  return (pictures[index] as Picture)(text);
}

function pteOf(role: ImageRole, subject: string): Wording['pte'] {
  const text = `“${subject}”`;
  if (role === 'hero' || role === 'sku')
    return {
      product: '外形、颜色、印字和件数与照片一致',
      text: `只写一遍${text}，不压住商品`,
      evidence: '以这件商品的照片为准',
    };
  if (role === 'usage')
    return {
      product: '真实商品主体和用途对象同时清晰可辨',
      text: `用途只写${text}`,
      evidence: `${text}从商品的位置和接触处看得出来`,
    };
  if (role === 'benefit' && actionIn(subject))
    return {
      product: '真实商品与动作对象清晰可辨',
      text: `只显示已确认动作：${subject}`,
      evidence: '手的位置、动作方向和做完的样子都在画面里',
    };
  if (role === 'benefit')
    return {
      product: '和卖点有关的部位朝向镜头，不被文字遮住',
      text: '卖点只写一遍，放在对应部位旁边',
      evidence: '可见证据与卖点文字对应，不模拟性能测试',
    };
  return {
    product: '商品形状、颜色和印字与照片一致',
    text: '只写给定的文字，放在它说明的部位旁边',
    evidence: role === 'steps' ? '手、商品和动作结果同时看得见' : '文字所说的内容能在实物上找到对应处',
  };
}

/** What a detail image helps to decide. */
export function detailTask({ role, lines, facts }: Message): Task {
  const text = lines.join('、');
  if (role === 'detail' && facts[0]?.field === NAME_FIELD)
    return { task: '认识商品', text_goal: '让用户把名称和实物对上' };
  const { title, goal } = DETAIL_TOPICS[role as Topic] ?? DETAIL_TOPICS.detail;
  return { task: `${title}：${text}`, text_goal: role === 'benefit' ? goal : `${goal}（${text}）` };
}

/** What a main image helps to decide when it stands in for another one. */
export function substituteTask({ lines, facts, point }: Message): Task {
  const text = lines.join('、');
  const isAction = actionIn(text) !== undefined;
  const task = point || !facts[0] ? `确认卖点：${text}` : `用实物说明${facts[0].field}：${text}`;
  return { task: isAction ? `动作演示：${text}` : task, text_goal: '核对当前商品已有资料' };
}
