import type { ImageDesign, ImageKind, ImageRole } from '../../../contract/image-suite.ts';
import { actionIn, done, isPerformanceClaim, isStateClaim } from './claims.ts';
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

/** What a hand does when a text names it: the moment itself, and the one after. */
const GESTURES: [RegExp, string, string][] = [
  [
    done('裁剪|剪下|剪多'),
    '剪刀停在剪到一半的位置，切边朝向镜头，剪下的一截就在旁边',
    '剪好的两三段长短不同，并排放着，剪刀搁在一旁',
  ],
  [
    done('撕下|撕开|撕掉'),
    '手指捏住一角往后揭，揭起的弧度和露出的表面都看得见',
    '已经揭开大半，手还捏着揭起的一头，下面的表面完全露出来',
  ],
  [
    done('粘贴|贴附|贴上|贴到'),
    '手掌把商品压向接触面，一端已经贴平，另一端刚要落下',
    '已经贴好，两根手指正把边缘抹平',
  ],
  [done('安装'), '手正把商品推到位，对接的两边都露在外面', '已经装好，手刚松开，对接的地方没有被挡住'],
  [
    done('折叠|对折|折起|折成'),
    '两只手正把商品折到一半，折线和已经折平的一边都看得见',
    '商品已经折好，手压在上面，厚度朝向镜头',
  ],
  [done('开门|打开|开盖|翻盖'), '手正把商品打开到一半，里面露出一角', '商品已经打开，里面看得清，手搭在边上'],
  [done('拉伸|伸缩'), '两只手把商品拉开一段，拉长的部分受光最亮', '商品停在拉开的样子，两只手留在两端'],
  [
    done('水洗|机洗|清洗|冲洗'),
    '手在细水流下冲洗商品，水不盖住它的形状',
    '商品刚洗好，带着水珠，放在干布旁边',
  ],
];

type Picture = (text: string) => string;

/** What happens in the picture; where things stand is up to the framework. Images of one role take turns. */
const MAIN_PICTURES: Partial<Record<ImageRole, Picture[]>> = {
  hero: [() => '商品正面朝向镜头，完整入画，占画面四分之三；背景纯净浅色，底部一道柔和的自然阴影'],
  marketing_hero: [
    text => `让人一眼看懂${text}：商品占画面一半以上，被左前方的光打亮，身后留一点虚化的使用环境`,
  ],
  benefit: [
    text => `不看字也能看懂${text}：商品正在起作用，起作用的部位朝向镜头，受光最亮`,
    text => `用实物说明${text}：一只手指向相关的部位，指尖停在旁边，不遮住它`,
    text => `让${text}看得见：画面里只有商品和用到它的东西，别的都拿开`,
  ],
  usage: [
    () => '商品放在真正用得上它的位置，和周围物体实际接触，接触处朝向镜头',
    () => '手刚把商品放好、还没离开，周围只留两三件那里常见的东西',
  ],
  material: [text => `光从侧面擦过${text}的表面，纹理和厚薄都看得出，商品轮廓留在画面里`],
  detail: [text => `${text}所说的地方最清楚，旁边连着一截主体，看得出它在商品的哪里`],
  dimensions: [() => '商品摆正，每个数字紧挨着它量的地方；没有端点依据就不画尺寸线'],
  specification: [() => '每个参数紧跟它说明的部位，不排成表格；商品上的印字照原样保留'],
};
const DETAIL_PICTURES: Record<Exclude<ImageRole, 'hero' | 'marketing_hero'>, Picture[]> = {
  benefit: [
    text => `把${text}放回日常里：商品用在平常的地方，手或物品正碰着它`,
    text => `凑近看${text}：只留起作用的那一处，背景干净，边缘受光最亮`,
    text => `用一个动作说明${text}：手从旁边伸进来，停在起作用的地方`,
  ],
  usage: [
    () => '商品已经在起作用，旁边的东西摆放自然，像有人刚刚用过',
    () => '一只手正用着商品，手和物体接触的地方最清楚，背景只交代地点',
    () => '先看见这个地方平常的样子，再看见商品在里面占多大、放在哪',
  ],
  material: [
    text => `手指轻捏商品边缘，露出${text}的厚度和收口，光从后侧来`,
    text => `把商品翻到能看见${text}的一面，颜色照实物，反光压到最低`,
  ],
  detail: [
    text => `手指轻轻点在${text}所说的地方旁边，侧光照出边缘和接缝`,
    text => `${text}所说的地方正对镜头，指尖放在旁边，看得出大小`,
  ],
  dimensions: [() => '商品放在平时用它的位置，和周围物体的大小关系真实；数字写在它量的地方旁边'],
  specification: [() => '每个参数用一条短线连到商品上它说明的地方，别处不标注'],
  steps: [text => `只拍${text}这一步：手停在动作中间，手指落点清楚，做完的部分留在画面里`],
  structure: [
    text => `商品转到能看清${text}的角度，连接处不被手和文字挡住，看不见的内部不画`,
    text => `一只手扶住商品，露出${text}和与它相连的部分，阴影不盖住接缝`,
  ],
  compatibility: [text => `商品和${text}所说的对象摆在一起，接触的地方朝向镜头，不出现别的对象`],
  package: [() => '清单里的物品从大到小平铺，互不遮挡，件数和清单一致，不摆别的东西'],
  comparison: [text => `同一件商品的两个状态，角度和光线一致，只有${text}所说的地方不同`],
  notice: [() => '商品照平常的样子放好，旁边的空处写清提醒；不演示错误用法，不画警示符号'],
  sku: [() => '只拍这个规格：颜色、大小和件数照它自己的照片，商品完整入画，四边留白相等'],
};

const STEPS = '每一步一个小画面，按先后排好，手的位置一步接一步；每句话写在它那一步旁边';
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
  const { lines, subject = lines[0] ?? '' } = message;
  return {
    visual_goal: leadIn(kind, order, role, subject) + pictureOf(kind, order, role, message, subject),
    pte: pteOf(role, lines, subject),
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
  { facts, lines }: Message,
  subject: string,
): string {
  const text = `“${subject}”`;
  const isMain = kind === 'main';
  const gesture = gestureIn(subject, isMain);
  if (role === 'benefit' && isStateClaim(subject))
    return `同一处拍前后两个样子：商品还在时、拿开以后；角度和光线一致，靠表面本身说明${text}`;
  if (role === 'benefit' && gesture) return `把${text}做给人看：${gesture}`;
  if (role === 'marketing_hero' && gesture)
    return `让人一眼看懂${text}：${gesture}；商品占画面一半以上，左前方来光`;
  if (role === 'benefit' && isPerformanceClaim(subject))
    return `和${text}有关的表面、接缝拍清楚，光从侧面来；不泼水、不压重物，不演成测试`;
  if (role === 'steps' && lines.length > 1) return STEPS;
  if (role === 'steps' && gesture) return `只拍${text}这一步：${gesture}`;
  if (role === 'detail' && facts[0]?.field === NAME_FIELD) return NAME;
  const pictures = (isMain && MAIN_PICTURES[role]) || DETAIL_PICTURES[role as keyof typeof DETAIL_PICTURES];
  return (pictures[order % pictures.length] as Picture)(text);
}

function gestureIn(text: string, isMain: boolean): string | undefined {
  const [, during, after] = GESTURES.find(([words]) => words.test(text)) ?? [];
  return isMain ? during : after;
}

/** What has to be right about the product, and how the picture proves the text. */
const PROOFS: Record<ImageRole, [string, string]> = {
  hero: ['外形、颜色、印字和件数与照片一致', '以这件商品的照片为准'],
  sku: ['外形、颜色、印字和件数与照片一致', '以这件商品的照片为准'],
  marketing_hero: ['商品是画面里最大、最亮的东西', '文字所说的好处从画面本身看得出来'],
  benefit: ['和卖点有关的部位朝向镜头，不被文字遮住', '可见证据与卖点文字对应，不模拟性能测试'],
  usage: ['真实商品主体和用途对象同时清晰可辨', ''],
  material: ['材料的颜色和光泽与照片一致', '纹理、厚度、收口至少看清一样'],
  detail: ['局部连着主体，看得出是同一件商品', '文字所说的地方没有被手或字挡住'],
  dimensions: ['商品摆正，长宽比例不变形', '每个数字都找得到它量的地方'],
  specification: ['商品上的印字和刻度照原样', '每个参数都对得上商品的一处'],
  steps: ['手不挡住商品受力的地方', '手、商品和动作结果同时看得见'],
  structure: ['连接处完整露出', '不拆开也看得懂怎样连在一起'],
  compatibility: ['商品和对象都完整可辨', '两者接触的地方看得清'],
  package: ['每件物品都完整露出', '名称和件数一一对得上清单'],
  comparison: ['前后是同一件商品', '除了所说的不同，其他都没有变'],
  notice: ['商品是平常使用的样子', '提醒写全，买之前就看得到'],
};

function pteOf(role: ImageRole, lines: string[], subject: string): Wording['pte'] {
  const text = `“${subject}”`;
  const [product, evidence] = PROOFS[role];
  const rule = lines.length === 0 ? '画面不加文字' : '只写给定的文字，每条一遍，不压住商品';
  if (role === 'usage')
    return {
      product,
      text: lines.length === 1 ? `用途只写${text}` : rule,
      evidence: `${text}从商品的位置和接触处看得出来`,
    };
  if (role === 'benefit' && actionIn(subject))
    return {
      product: '真实商品与动作对象清晰可辨',
      text: lines.length === 1 ? `只显示已确认动作：${subject}` : rule,
      evidence: '手的位置、动作方向和做完的样子都在画面里',
    };
  return { product, text: rule, evidence };
}

/** What a detail image helps to decide. */
export function detailTask({ role, lines, facts }: Message): Task {
  const text = listed(lines, role);
  if (role === 'detail' && facts[0]?.field === NAME_FIELD)
    return { task: '认识商品', text_goal: '让用户把名称和实物对上' };
  const { title, goal } = DETAIL_TOPICS[role as Topic] ?? DETAIL_TOPICS.detail;
  return { task: `${title}：${text}`, text_goal: role === 'benefit' ? goal : `${goal}（${text}）` };
}

/** What a main image helps to decide when it stands in for another one. */
export function substituteTask({ lines, facts, point }: Message): Task {
  const text = listed(lines);
  const isAction = actionIn(text) !== undefined;
  const task = point || !facts[0] ? `确认卖点：${text}` : `用实物说明${facts[0].field}：${text}`;
  return { task: isAction ? `动作演示：${text}` : task, text_goal: '核对当前商品已有资料' };
}

function listed([first = '', ...others]: string[], role?: ImageRole): string {
  return others.length > 0 ? `${first}等${others.length + 1}${role === 'steps' ? '步' : '项'}` : first;
}
