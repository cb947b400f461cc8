import { factPieces } from '../../../contract/fact-pieces.ts';
import type { ImageFact, ImageRole } from '../../../contract/image-suite.ts';
import { rowOf } from './rows.ts';

/** The image's name for the seller. It also reads well in "缺少…的商品事实或素材". */
export const ROLE_LABELS: Record<ImageRole, string> = {
  hero: '平台/标准主图',
  marketing_hero: '营销主图',
  benefit: '核心卖点',
  detail: '商品细节',
  material: '材质做工',
  dimensions: '商品尺寸',
  specification: '规格参数',
  usage: '使用场景',
  steps: '使用步骤',
  package: '包装清单',
  structure: '商品结构',
  compatibility: '适用对象',
  comparison: '状态对比',
  notice: '注意事项',
  sku: '规格图',
};

/** How an image of a designed suite may be made. */
export const METHODS: readonly string[] = [
  'provider_full_generation',
  'provider_full_edit',
  'source_passthrough',
];

/** The roles that are about one kind of fact, with the words by which its field is known. */
const TOPICS = {
  material: ['材质', '材料', '面料', '成分', '配料'],
  detail: ['细节', '图案'],
  usage: ['用途', '场景', '用在', '怎么吃', '吃法'],
  steps: ['步骤', '方法', '怎么用'],
  dimensions: ['尺寸', '容量', '尺码'],
  specification: ['规格', '参数', '含量', '重量', '保质期', '电池'],
  structure: ['结构'],
  compatibility: ['兼容', '适配', '适用', '适合'],
  package: ['包装', '清单', '配件', '内容', '售后', '退换', '质保'],
  comparison: ['状态对比'],
  notice: [
    '注意',
    '提示',
    '提醒',
    '警告',
    '警示',
    '安全',
    '限制',
    '储存',
    '保存',
    '洗',
    '清洁',
    '保养',
    '过敏',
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

export const FEATURE_WORDS = ['特点', '卖点', '功能'];

export const NAME_FIELD = '商品名称';

/** What a fact is about. Care and limits are only told, so "储存方法" is no step. */
export function topicOf(fact: ImageFact): Topic | undefined {
  const isNamed = (topic: Topic) => isAbout(fact, TOPICS[topic]);
  if (isNamed('notice') || isForbidden(fact.field)) return 'notice';
  const topic = TOPIC_ORDER.find(isNamed);
  if (topic === 'steps' && isChoice(fact)) return 'usage';
  return topic ?? (isAbout(fact, UNSEEN) ? undefined : topicOfValue(fact));
}

/** Facts that are told in another way, or that buyers have no use for. */
const UNSEEN = [...FEATURE_WORDS, NAME_FIELD, '资料', '备注', '价', '费', '订', '货', '库存', '上市', '编号'];

/** Sellers name facts as they like. A warning is one under every name, and so is a measure. */
function topicOfValue(fact: ImageFact): Topic | undefined {
  const row = rowOf(fact) ?? '';
  if (isForbidden(row)) return 'notice';
  if (/(?<!时)[长宽高厚深径]度?$/.test(fact.field)) return 'dimensions';
  return /\d\s*[\p{L}%℃°]/u.test(row) ? 'specification' : undefined;
}

/** "泡水、煲汤、炖肉" and "杯泡：…；壶泡：…" are ways to use the product. Steps follow each other in sentences. */
function isChoice({ field, value }: ImageFact): boolean {
  const [text = '', ...others] = factPieces(value);
  const isList = others.length === 0 && text.includes('、') && !field.includes('步骤');
  return isList || (others.length > 0 && [text, ...others].every(way => /^[^，,]+[：:]/.test(way)));
}

/** Whether an image with this role is incomplete without the fact. */
export function belongsTo(role: ImageRole, fact: ImageFact): boolean {
  return TOLD_WHOLE.includes(role) && topicOf(fact) === role;
}

/** What buyers must not do. */
const FORBIDDING = '[禁慎忌勿]|不适[合用宜]|不宜|不[可能得要]|不支持';
const FORBIDDEN = new RegExp(FORBIDDING);
const LIMIT = new RegExp(`(?:^|[：；，,]|但.*)[请切]?(?:${FORBIDDING})|(?:${FORBIDDING}).{0,2}$|除.*外`);

export function isForbidden(text: string): boolean {
  return FORBIDDEN.test(text);
}

/** What isn't allowed or isn't in the package is told as well, and never shown. */
export function roleOf<Role extends Topic | 'benefit'>(topic: Role, text: string): Role | 'notice' {
  const isMissing = topic === 'package' && text.startsWith('不含');
  // "加热，但不要煮开" is a step.
  const isStep = topic === 'steps' && /[，,]/.test(text);
  return isMissing || (LIMIT.test(text) && !isStep) ? 'notice' : topic;
}

export function isAbout({ field }: ImageFact, words: string[]): boolean {
  return words.some(word => String(field).includes(word));
}
