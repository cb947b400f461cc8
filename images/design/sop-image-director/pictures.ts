import type { ImageKind, ImageRole } from '../../../contract/image-suite.ts';
import { done, isPerformanceClaim, isStateClaim } from './claims.ts';
import { isName, type Message } from './messages.ts';

/** What a text names to do: how that is done, and what it looks like afterwards. */
const GESTURES: [RegExp, string, string][] = [
  [
    done('(?:可|随意|任意|自由|自己|随手|长度|按需)裁?剪|剪下|剪多'),
    '一只手拿剪刀剪到一半，切边朝向镜头，旁边放着先剪好的一截',
    '剪好的两三段长短不同，并排放着，剪刀搁在一旁',
  ],
  [
    done('撕下|撕开|撕掉'),
    '手指捏住一角往后揭，揭起的弧度和露出的表面都看得见',
    '已经揭开大半，手还捏着揭起的一头，下面的表面完全露出来',
  ],
  [done('按压|按住|压紧'), '手指正按着，按的地方看得清', '刚按好，手指还没有移开'],
  [
    done('粘贴|贴附|贴上|贴到|贴好'),
    '手正把商品贴上去，位置已经对准，只差最后一点距离',
    '已经贴好，四周贴实，手刚松开',
  ],
  [done('安装'), '手正把商品推到位，对接的两边都露在外面', '已经装好，对接的地方没有被挡住'],
  [
    done('折叠|对折|折起|折成'),
    '两只手正把商品折起来，一头已经折到最小，侧边朝向镜头',
    '商品已经折好，侧边朝向镜头，看得出折后的大小',
  ],
  [done('开门|打开|开盖|翻盖'), '手正把商品打开到一半，打开的方向看得清', '商品已经打开，手搭在边上'],
  [done('拉伸|伸缩'), '两只手正把商品拉开，拉长的部分看得清', '商品停在拉开的样子，两只手留在两端'],
  [done('水洗|机洗|清洗|冲洗'), '商品正在洗，形状看得清', '商品刚洗好，和洗之前一个样子'],
];

type Picture = (text: string) => string;

/**
 * What the picture shows; where things stand is up to the framework. Images of one role take turns. The sentences have to
 * be true of a lamp, a shirt and a bowl of noodles alike.
 */
const MAIN_PICTURES: Partial<Record<ImageRole, Picture[]>> = {
  hero: [() => '商品最好认的一面朝向镜头，完整入画，占画面四分之三；背景纯净浅色，底部一道柔和的自然阴影'],
  marketing_hero: [
    text => `让人一眼看懂${text}，商品占画面一半以上，被左前方的光打亮，身后留一点虚化的使用环境`,
  ],
  benefit: [
    text => `拍商品派上用场的那一刻，不看字也能看懂${text}`,
    text => `最能说明${text}的一面朝向镜头，没有被挡住`,
    text => `商品旁边只放能说明${text}的东西，别的都不摆`,
    text => `从商品的样子就看得懂${text}，画面里没有多余的东西`,
    text => `只拍最能说明${text}的那一刻，画面简单，一眼看完`,
  ],
  usage: [
    () => '一眼看出是什么时候、什么地方，商品在最显眼的位置',
    () => '刚用上商品的那一刻，旁边只留两三件常见的东西',
    () => '商品和用到它的东西一起入画，大小比例真实，背景只交代地点',
    () => '先认出是什么场合，再认出商品在里面做什么',
    () => '看得清商品这时候的样子，别的都退到后面',
    () => '商品正派上用场，和它一起用到的东西都在画面里',
  ],
  material: [() => '光从商品侧面来，写到的用料都露在外面，纹理和光泽看得清'],
  detail: [text => `${text}所说的地方最清楚，旁边连着一截主体，看得出它在商品的哪里`],
  dimensions: [() => '最看得出大小的那一面朝向镜头，商品完整入画，不摆别的东西'],
  specification: [() => '商品正面清楚，参数一行一个，不画表格线；商品上的印字照原样保留'],
  structure: [text => `拍${text}平时用着的样子，手不挡住它和商品相连的地方`],
};
const DETAIL_PICTURES: Record<Exclude<ImageRole, 'hero' | 'marketing_hero'>, Picture[]> = {
  benefit: [
    text => `拍最能体会到${text}的时候，商品看得最清楚`,
    text => `光从侧面来，细节清楚，看得出${text}`,
    text => `用一幕日常画面说明${text}，动作自然，东西不多`,
  ],
  usage: [
    () => '商品已经用上，旁边的东西摆放自然，像平常的一天',
    () => '正在用商品，只露出人和商品接触的部分，背景只交代地点',
    () => '像路过时看到的一眼，商品就在视线中间',
  ],
  material: [() => '凑近看用料，粗细和颜色看得清，反光压到最低'],
  detail: [
    text => `${text}所说的地方占画面一半，细处都看得清`,
    text => `一只手把${text}所说的地方转向镜头，手指不挡住它，看得出大小`,
  ],
  dimensions: [() => '商品放在平常用它的地方，和周围东西的大小比例真实'],
  specification: [() => '商品完整清楚，参数在空处一行一个，别处不标注'],
  steps: [text => `只拍${text}这一步，正做到一半，商品和用到的东西都看得清`],
  structure: [
    text => `商品打开、翻起一角或转过来，露出${text}，连接处不被挡住，不画剖面`,
    text => `一只手扶住商品，露出${text}和与它相连的部分，阴影不盖住接缝`,
  ],
  compatibility: [text => `商品和${text}一起入画，看得出正合适`],
  package: [() => '清单里的物品全部摆出来，互不遮挡，件数和清单一致，不摆别的东西'],
  comparison: [text => `同一件商品的两个状态，角度和光线一致，只有${text}所说的地方不同`],
  notice: [() => '商品照平常的样子放好，提醒只写成文字；不演示错误用法，不画警示符号'],
  sku: [() => '只拍这个规格，颜色、大小和件数照它自己的照片，商品完整入画，背景素净'],
};

/** Each text has a picture of its own. */
const SERIES: Partial<Record<ImageRole, string>> = {
  steps: '按先后拍每一步，一格只做一个动作，商品和用到的东西都看得清',
  compatibility: '一格一个对象，商品在每格里都和它在一起，看得出正合适',
  comparison: '同一件商品的几个状态各占一格，除了文字所说的，其他都一样',
};
const NAME = '商品完整入画，微微侧转，正面和侧面一眼看全';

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
  const gesture = gestureIn(subject, role === 'steps' || !isMain);
  if (role === 'benefit' && isStateClaim(subject))
    return `用过商品的地方和没用过的地方挨在一起，看不出差别，表面自己说明${text}`;
  if (role === 'benefit' && gesture) return `把${text}做给人看，${gesture}`;
  if (role === 'marketing_hero' && gesture)
    return `让人一眼看懂${text}，${gesture}；商品占画面一半以上，左前方来光`;
  if (role === 'benefit' && isPerformanceClaim(subject))
    return `在日常使用里看得出${text}，和它有关的地方拍清楚；不演成测试，不加夸张效果`;
  if (lines.length > 1 && SERIES[role]) return SERIES[role];
  if (role === 'steps' && gesture) return `只拍${text}这一步，${gesture}`;
  if (role === 'detail' && isName(facts)) return NAME;
  const pictures = (isMain && MAIN_PICTURES[role]) || DETAIL_PICTURES[role as keyof typeof DETAIL_PICTURES];
  return (pictures[order % pictures.length] as Picture)(text);
}

/** How the text is done, or what it looks like afterwards, as far as it names something to do. */
export function gestureIn(text: string, isUnderWay: boolean): string | undefined {
  const [, during, after] = GESTURES.find(([words]) => words.test(text)) ?? [];
  return isUnderWay ? during : after;
}
