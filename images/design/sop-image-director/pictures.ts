import type { ImageKind, ImageRole } from '../../../contract/image-suite.ts';
import { done, isPerformanceClaim, isStateClaim } from './claims.ts';
import { isName, type Message } from './messages.ts';

/** What a hand does when a text names it: the moment itself, and the one after. */
const GESTURES: [RegExp, string, string][] = [
  [
    // Clothes have a cut, too, but nobody cuts them.
    done('(?:可|随意|任意|自由|自己|随手|长度|按需)裁?剪|剪下|剪多'),
    '剪刀停在剪到一半的位置，切边朝向镜头，剪下的一截就在旁边',
    '剪好的两三段长短不同，并排放着，剪刀搁在一旁',
  ],
  [
    done('撕下|撕开|撕掉'),
    '手指捏住一角往后揭，揭起的弧度和露出的表面都看得见',
    '已经揭开大半，手还捏着揭起的一头，下面的表面完全露出来',
  ],
  [
    done('粘贴|贴附|贴上|贴到|贴好'),
    '手正把商品贴上去，位置已经对准，只差最后一点距离',
    '已经贴好，手刚松开，贴合的边缘看得清',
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
    text => `让人一眼看懂${text}，商品占画面一半以上，被左前方的光打亮，身后留一点虚化的使用环境`,
  ],
  benefit: [
    text => `不看字也能看懂${text}，商品停在用它的那一刻，相关的部位朝向镜头，受光最亮`,
    text => `用实物说明${text}，一只手指向相关的部位，指尖停在旁边，不遮住它`,
    text => `让${text}看得见，画面里只有商品和用到它的东西，别的都拿开`,
    text => `只用一个细节讲${text}，这个细节受光最亮，商品其余部分完整但不抢眼`,
    text => `把${text}推到最前面，商品的相关部位离镜头最近，其余部分自然后退`,
  ],
  usage: [
    () => '商品正用在该用的位置，和周围的东西实际接触，接触处朝向镜头',
    () => '刚用上商品的那一刻，手还没离开，周围只留两三件那里常见的东西',
    () => '商品和用到它的东西一起入画，两者的大小比例真实，背景只交代地点',
    () => '这个地方平常的样子里多了这件商品，它的轮廓最清楚，别的都安静',
    () => '商品在日常物品之间派上用场，光只亮在它和接触的地方',
  ],
  material: [() => '用料受着侧光，颜色自然，纹理和粗细都看得清，商品轮廓留在画面里'],
  detail: [text => `${text}所说的地方最清楚，旁边连着一截主体，看得出它在商品的哪里`],
  dimensions: [() => '商品摆正，完整入画，数字排在旁边，一行一个，不摆别的东西'],
  specification: [() => '商品正面清楚，参数在旁边一行一个，不画表格线；商品上的印字照原样保留'],
  structure: [text => `拍${text}平时用着的样子，手不挡住它和商品相连的地方`],
  compatibility: [() => '商品正用在文字所说的对象上，两者都完整入画，接触处朝向镜头'],
};
const DETAIL_PICTURES: Record<Exclude<ImageRole, 'hero' | 'marketing_hero'>, Picture[]> = {
  benefit: [
    text => `把${text}放回日常里，商品用在平常的地方，手或物品正碰着它`,
    text => `凑近看${text}，只留相关的那一处，背景干净，边缘受光最亮`,
    text => `用一个动作说明${text}，手从旁边伸进来，停在相关的地方`,
    text => `对着光看${text}，相关部位的厚薄和边缘最清楚，别处压暗一点`,
  ],
  usage: [
    () => '商品已经在起作用，旁边的东西摆放自然，像有人刚刚用过',
    () => '一只手正用着商品，手和物体接触的地方最清楚，背景只交代地点',
    () => '先看见这个地方平常的样子，再看见商品在里面占多大、放在哪',
  ],
  material: [() => '手指捏住边缘或一小份用料，颜色和粗细看得清，反光压到最低'],
  detail: [
    text => `手指轻轻点在${text}所说的地方旁边，侧光照出边缘和接缝`,
    text => `${text}所说的地方正对镜头，指尖放在旁边，看得出大小`,
  ],
  dimensions: [() => '商品放在平时用它的位置，和周围物体的大小关系真实；数字在空处一行一个'],
  specification: [() => '商品斜放，露出两个面，参数在空处一行一个，别处不标注'],
  steps: [text => `只拍${text}这一步，手停在动作中间，手指落点清楚，做完的部分留在画面里`],
  structure: [
    text => `商品转到能看清${text}的角度，连接处不被手和文字挡住，看不见的内部不画`,
    text => `一只手扶住商品，露出${text}和与它相连的部分，阴影不盖住接缝`,
  ],
  compatibility: [() => '商品和文字所说的对象摆在一起，接触的地方朝向镜头，不出现别的对象'],
  package: [() => '清单里的物品从大到小平铺，互不遮挡，件数和清单一致，不摆别的东西'],
  comparison: [text => `同一件商品的两个状态，角度和光线一致，只有${text}所说的地方不同`],
  notice: [() => '商品照平常的样子放好，旁边的空处写清提醒；不演示错误用法，不画警示符号'],
  sku: [() => '只拍这个规格，颜色、大小和件数照它自己的照片，商品完整入画，四边留白相等'],
};

const STEPS = '每一步一个小画面，按先后排好，手的位置一步接一步；每句话写在它那一步旁边';
const NAME = '商品完整入画，微微侧转，正面和厚度一眼看全，四周留出空白';

/** The subject is the text that the picture explains. */
export function pictureOf(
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
    return `同一处拍前后两个样子，角度和光线一致，${text}靠表面本身看出来`;
  if (role === 'benefit' && gesture) return `把${text}做给人看，${gesture}`;
  if (role === 'marketing_hero' && gesture)
    return `让人一眼看懂${text}，${gesture}；商品占画面一半以上，左前方来光`;
  if (role === 'benefit' && isPerformanceClaim(subject))
    return `和${text}有关的表面、接缝拍清楚，光从侧面来；不演成测试，不加夸张效果`;
  if (role === 'steps' && lines.length > 1) return STEPS;
  if (role === 'steps' && gesture) return `只拍${text}这一步，${gesture}`;
  if (role === 'detail' && isName(facts)) return NAME;
  const pictures = (isMain && MAIN_PICTURES[role]) || DETAIL_PICTURES[role as keyof typeof DETAIL_PICTURES];
  return (pictures[order % pictures.length] as Picture)(text);
}

/** What a hand does to show the text, as far as the text names something to do. */
export function gestureIn(text: string, isMain: boolean): string | undefined {
  const [, during, after] = GESTURES.find(([words]) => words.test(text)) ?? [];
  return isMain ? during : after;
}
