import { FORBIDDING } from '../../../contract/fact-pieces.ts';
import type { ImageFact, ImageRole } from '../../../contract/image-suite.ts';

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
  material: ['材质', '成分', '配料'],
  detail: ['细节', '图案'],
  usage: ['用途', '场景'],
  steps: ['步骤', '方法'],
  dimensions: ['尺寸', '容量', '尺码'],
  specification: ['规格', '参数', '含量', '重量', '保质期', '电池', '售后'],
  structure: ['结构'],
  compatibility: ['兼容', '适配', '适用'],
  package: ['包装', '清单'],
  comparison: ['状态对比'],
  notice: ['注意事项', '限制', '警示', '储存', '保存', '洗涤', '清洗', '清洁', '保养', '过敏'],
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

export const FEATURE_WORDS = ['特点', '卖点', '功能'];

export const NAME_FIELD = '商品名称';

/** What a fact is about. Care and limits are only told, so "储存方法" is no step. */
export function topicsOf(fact: ImageFact): Topic[] {
  const topics = TOPIC_ORDER.filter(topic => isAbout(fact, TOPICS[topic]));
  return topics.includes('notice') ? ['notice'] : topics;
}

/** Whether an image with this role is incomplete without the fact. */
export function belongsTo(role: ImageRole, fact: ImageFact): boolean {
  return TOLD_WHOLE.includes(role) && topicsOf(fact).some(topic => topic === role);
}

const LIMIT = new RegExp(`^[请切]?(?:${FORBIDDING})|(?:${FORBIDDING}).{0,2}$|除.*外`);

/** What isn't allowed or isn't in the package is told as well, and never shown. */
export function roleOf(topic: Topic, text: string): Topic {
  const isMissing = topic === 'package' && text.startsWith('不含');
  return isMissing || LIMIT.test(text) ? 'notice' : topic;
}

export function isAbout({ field }: ImageFact, words: string[]): boolean {
  return words.some(word => String(field).includes(word));
}
