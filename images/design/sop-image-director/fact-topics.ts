import type { ImageFact, ImageRole } from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { factPieces, withoutBrackets } from '../../../contract/products/fact-pieces.ts';
import { FEATURE_NAME, hasPrivateName, isNote, MEASURE } from '../../../contract/products/private-facts.ts';
import { rowOf } from './table-rows.ts';

/** The roles that are about one kind of fact, with the words by which its field is known. */
const TOPICS = {
  material: ['材质', '材料', '原料', '面料', '成分', '成份', '配料'],
  detail: ['细节', '图案'],
  usage: ['用途', '场景', '场合', '用在', '哪', '什么时候', '怎么吃', '吃法', '玩法'],
  steps: ['步骤', '方法', '怎么', '用法', '教程', '安装', '连接'],
  dimensions: ['尺寸', '大小', '容量', '尺码'],
  specification: ['规格', '参数', '含量', '重量', '保质期', '电池'],
  structure: ['结构'],
  compatibility: ['兼容', '适配', '适用', '适合'],
  package: ['包装', '清单', '配件', '套装内容', '内容物', '赠', '售后', '退换', '质保', '保修'],
  comparison: ['状态对比'],
  notice: [
    '注意',
    '提示',
    '提醒',
    '警告',
    '小心',
    '警示',
    '安全',
    '限制',
    '储存',
    '保存',
    '贮存',
    '存放',
    '洗',
    '清洁',
    '保养',
    '过敏',
    '误触',
    '误食',
  ],
} satisfies Partial<Record<ImageRole, string[]>>;
export type Topic = keyof typeof TOPICS;
/** In the order in which a buyer reads about them. */
export const TOPIC_ORDER = Object.keys(TOPICS) as Topic[];

/** Told together: a buyer who sees half of the package or half of the steps expects no more than that. */
export const TOLD_WHOLE: ImageRole[] = [
  'material',
  'steps',
  'dimensions',
  'specification',
  'package',
  'compatibility',
  'comparison',
  'notice',
];

/** Each member of a list is a picture of its own there. */
export const SHOWN_SINGLY: ImageRole[] = ['detail', 'usage', 'structure', 'package'];

export const NAME_FIELD = '商品名称';
/** Sellers also write "产品名称" and "品名". No image says that the product is called so. */
export const SAYS_NAME = /[商产]品名|^品名/;

/** What a fact is about. Care and limits are only told, so "储存方法" is no step. */
export function topicOf(fact: ImageFact): Topic | undefined {
  const isNamed = (topic: Topic) => isAbout(fact, TOPICS[topic]);
  if (isNamed('notice') || isForbidden(fact.field)) return 'notice';
  const topic = TOPIC_ORDER.find(isNamed) ?? (WAY.test(fact.field) ? 'steps' : undefined);
  // "特殊用途化妆品：否" names no use, and neither does "好在哪".
  if (topic === 'usage' && (isFeature(fact) || /^(?:不?是|否|有|无)$/.test(factText(fact.value))))
    return undefined;
  // "适用面料" isn't what the product is made of.
  if (topic === 'material' && fact.field.startsWith('适')) return 'compatibility';
  if (topic === 'steps') return topicOfWays(fact);
  const isUnseen = isFeature(fact) || SAYS_NAME.test(fact.field) || FOR_TRADERS.test(fact.field);
  return topic ?? (isUnseen ? undefined : topicOfValue(fact));
}

/** "贴法", "煮法". */
const WAY = /法$/;

export function isFeature({ field }: Pick<ImageFact, 'field'>): boolean {
  return FEATURE_NAME.test(field);
}

/** Whether the seller has written a fact for themselves. Under a name that is known here, only lines of it can be private. */
export function isOwnNote(fact: ImageFact): boolean {
  const isNamed = (topic: Topic) => isAbout(fact, TOPICS[topic]);
  // "厂家保修" is a promise to buyers, and "适用店铺" is about them.
  if (fact.field === NAME_FIELD || isNamed('package') || isNamed('compatibility')) return false;
  const isKnown = isFeature(fact) || WAY.test(fact.field) || TOPIC_ORDER.some(isNamed);
  return isKnown ? hasPrivateName(fact) : isNote(fact);
}

/** What a wholesale offer tells traders, beside what is private. */
const FOR_TRADERS =
  /资料|备注|介绍|(?<!装)订|上市|编号|票|是否|代发|加工(?!工艺)|定制|贴牌|专利|授权|品牌|平台|地区|进口|出口|跨境|物流/;

/** One after the other. */
const IN_TURN = /先.+再|第一[步次遍泡]|然后/;
/** "主机1台", but not "小号1.1kg". */
export const THING = new RegExp(`\\p{L}\\s*[\\d一两二三四五六]+\\s*${MEASURE}$`, 'u');

/** Sellers name facts as they like. A warning is one under every name, and so are a promise, a measure and a packing list. */
function topicOfValue(fact: ImageFact): Topic | undefined {
  const things = factText(fact.value).split(/[、，,；;\s]+/);
  // "能装：毛衣6件" comes with no pullover.
  if (things.length > 1 && things.every(thing => THING.test(thing)) && !/[能可]|得下|收纳/.test(fact.field))
    return 'package';
  const row = rowOf(fact);
  if (!row) return undefined;
  if (/补发|包[换赔]|免费[补换修寄]|找客服/.test(row)) return 'package';
  if (isForbidden(row)) return 'notice';
  if (IN_TURN.test(row) && factPieces(row).length > 1) return 'steps';
  // "袖长：短袖" has no measure.
  if (/(?<!时)[长宽高厚深径]度?$/.test(fact.field) && /\d/.test(row)) return 'dimensions';
  if (/\d\s*[x×*]\s*[\d.]+\s*(?:[mc]m|[厘毫]?米)/i.test(row)) return 'dimensions';
  // "是" and "现代" say too little.
  return /\d\s*[\p{L}%℃°]|(?:\p{L}.*){3}/u.test(factText(fact.value)) ? 'specification' : undefined;
}

/** "泡水、煲汤、炖肉" and "杯泡：…；壶泡：…" are ways to use the product, and "免打孔" is no step. Steps follow each other. */
function topicOfWays(fact: ImageFact): Topic | undefined {
  if (fact.field.includes('步骤')) return 'steps';
  // "怎么选" says which one suits whom.
  if (/[选挑]/.test(fact.field)) return 'compatibility';
  const ways = factPieces(fact.value);
  if (ways.every(way => way.includes('、')) || ways.every(way => /^[^，,]+[：:]/.test(way))) return 'usage';
  return ways.length > 1 ? 'steps' : topicOfValue(fact);
}

/** Whether an image with this role is incomplete without the fact. */
export function belongsTo(role: ImageRole, fact: ImageFact): boolean {
  return TOLD_WHOLE.includes(role) && topicOf(fact) === role;
}

/** What buyers must not do. */
const FORBIDDING =
  '[禁慎忌勿]|(?<![特分区级性识类个辨告差派鉴])别(?![墅针致人样具])|不适[合用宜]|不宜|不[可能得要行]|不建议|不支持|不退(?!色)';
const FORBIDDEN = new RegExp(FORBIDDING);
const LIMIT = new RegExp(`(?:^|[：；，,]|但.*)[请切]?(?:${FORBIDDING})|(?:${FORBIDDING}).{0,2}$|除.*外`);

export function isForbidden(text: string): boolean {
  return FORBIDDEN.test(text);
}

/** What buyers have to get themselves: "电池需另购". A list that only ends with it is one of what they get. */
const SOLD_APART = /^[^，,、]*(?<![无不])(?:需要?|请)(?:另外?|自[己行]?)[购买配备]/;

/** What isn't allowed or isn't in the package is told as well, and never shown. */
export function roleOf<Role extends Topic | 'benefit'>(topic: Role, text: string): Role | 'notice' {
  const isMissing =
    (topic === 'package' && text.startsWith('不含')) || SOLD_APART.test(withoutBrackets(text));
  // "加热，但不要煮开" is a step.
  const isStep = topic === 'steps' && /[，,]/.test(text);
  return isMissing || (LIMIT.test(withoutBrackets(text)) && !isStep) ? 'notice' : topic;
}

export function isAbout({ field }: ImageFact, words: string[]): boolean {
  return words.some(word => String(field).includes(word));
}
