import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import {
  type CopyInfo,
  type CopySkill,
  type CopyValues,
  isSellersOwn,
} from '../../../../contract/products/listing-texts.ts';
import type { PlannedSkuText } from '../../../../contract/products/plan.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { values } from '../../../../contract/skus/sop-sku-limits.ts';
import { isBlockingRuleHit } from '../../forbidden-word-texts.ts';
import type { PlannedJob } from '../../open-product/index.ts';
import { adoptedCopySkill, currentCopyValue } from './current-text.ts';

export const TEXT_NAMES: Record<CopySkill, string> = {
  title: '平台标题',
  selling_points: '核心卖点',
  sku_copy: 'SKU文案',
  description: '商品描述',
  audiences: '目标人群',
};

/** The texts that the seller reads and writes one by one. Those of the SKUs have a table. */
export const WRITTEN = ['title', 'selling_points', 'description', 'audiences'] as const satisfies CopySkill[];
export type WrittenSkill = (typeof WRITTEN)[number];

/** One of a listing's texts, as the seller sees it. */
export interface ListingText<Skill extends CopySkill = CopySkill> {
  skill: Skill;
  /** What the listing says as things stand. */
  value: CopyValues[Skill];
  /** Changes with each decision of the seller. Empty before the first one. */
  decided: string;
  state: '已就绪' | '待处理' | '待选择' | '待采用' | '未开始';
  /** The seller has written it, or has kept it as it is. */
  isWritten: boolean;
  /** The seller has decided on it. No proposal replaces it, unless the seller adopts that one. */
  isOwn: boolean;
  /** Why the listing can't have the text as it is. */
  reason: string;
  /** A SKU has no text yet. Only the seller knows what it is. */
  isIncomplete: boolean;
  /** The seller can keep it all the same, such as a text that was written before a fact has changed. */
  canStay: boolean;
  /** What would make it better. */
  advice: string;
  /** The words in it that must not or should not be used. */
  hits: RuleHit[];
  proposals: Proposals<Skill>;
  /** The seller can go back to the text that was proposed last. */
  restorable: boolean;
}

export interface Proposals<Skill extends CopySkill = CopySkill> {
  /** Changes with each new list. Empty when there is none. */
  id: string;
  options: Proposal<Skill>[];
  /** They are newer than the seller's last decision. */
  isNew: boolean;
  /** The one to write anew next, so that each gets its turn. */
  next: number;
}

export interface Proposal<Skill extends CopySkill = CopySkill> {
  /** Its place in the stored list. */
  index: number;
  value: CopyValues[Skill];
  /** What it says, in a line. Of the SKUs' texts, those that would change. */
  text: string;
}

export function listingText<Skill extends CopySkill>(skill: Skill, job: PlannedJob): ListingText<Skill> {
  const { copy_info, copy_skills } = job.preparation;
  const adopted = adoptedCopySkill(skill, job);
  const value = shownValue(skill, job);
  const { prohibited_term_hits = [], rule_warnings = [] } = copy_info ?? {};
  const hits = [...prohibited_term_hits, ...rule_warnings].filter(({ field }) => field === skill);
  const reason = sellerText((adopted && copy_info?.skills[skill]?.reason) ?? '');
  const decided = adopted?.created_at ?? '';
  const proposals = proposalsOf(skill, job, { value, decided });
  const isIncomplete =
    skill === 'sku_copy' &&
    (value as PlannedSkuText[]).some(({ value1, value2 }) => !value1.trim() && !value2.trim());
  const isLawful = !hits.some(isBlockingRuleHit);
  const recommended = copy_skills?.[skill]?.recommended?.value;
  const { reasons: faults = [] } = (skill === 'title' && copy_skills?.title?.adopted?.title_rule) || {};
  return {
    skill,
    value,
    decided,
    hits,
    proposals,
    state: adopted ? (!reason && isLawful ? '已就绪' : '待处理') : stateBefore(proposals, value),
    isWritten: adopted?.source === 'manual',
    isOwn: isSellersOwn(adopted),
    reason: reason && faults.length > 0 ? faults.join('；') : reason,
    isIncomplete,
    canStay: reason !== '' && faults.length === 0 && isLawful && !isIncomplete,
    advice: skill === 'selling_points' ? fewPoints(copy_info) : '',
    restorable: recommended !== undefined && plainText(recommended) !== plainText(value),
  };
}

/** The SKUs' texts stand in their table, also when others were chosen for the next adoption. */
function shownValue<Skill extends CopySkill>(skill: Skill, job: PlannedJob): CopyValues[Skill] {
  if (skill !== 'sku_copy') return currentCopyValue(skill, job);
  const facts = new Map(adoptedCopySkill('sku_copy', job)?.value.map(({ id, fact_ids }) => [id, fact_ids]));
  return values(job.form).map(row => ({ ...row, fact_ids: facts.get(row.id) ?? [] })) as CopyValues[Skill];
}

function fewPoints(info?: CopyInfo): string {
  const warning = info?.warnings.find(({ code }) => code === 'selling_points_below_recommendation');
  return warning ? `${warning.reason}。` : '';
}

function stateBefore({ options }: Proposals, value: CopyValues[CopySkill]): ListingText['state'] {
  if (options.length > 0) return '待选择';
  return value.length > 0 ? '待采用' : '未开始';
}

function proposalsOf<Skill extends CopySkill>(
  skill: Skill,
  job: PlannedJob,
  present: Pick<ListingText<Skill>, 'value' | 'decided'>,
): Proposals<Skill> {
  const candidate = job.preparation.copy_skills?.[skill]?.candidate;
  if (!candidate) return { id: '', options: [], isNew: false, next: 0 };
  const { id, value, options = [value], created_at, reruns = {} } = candidate;
  const counts = options.map((_, index) => reruns[index] ?? 0);
  const texts = options.map(value => shownText(value, present));
  const all = options.map((value, index) => ({
    index,
    value: value as CopyValues[Skill],
    text: texts[index] ?? '',
  }));
  return {
    id,
    options: all.filter(({ index, text }) => texts.indexOf(text) === index),
    isNew: created_at > present.decided,
    next: counts.indexOf(Math.min(...counts)),
  };
}

function shownText(value: CopyValues[CopySkill], present: Pick<ListingText, 'value' | 'decided'>): string {
  const isSkuTexts = Array.isArray(value) && value.some(entry => 'value1' in entry);
  if (!isSkuTexts) {
    const text = plainText(value);
    return present.decided && text === plainText(present.value) ? `${text}（现在用的）` : text;
  }
  const known = new Set((present.value as PlannedSkuText[]).map(row => row.id + skuLabel({ ...row })));
  const changed = (value as PlannedSkuText[]).filter(row => !known.has(row.id + skuLabel({ ...row })));
  if (changed.length === 0) return '和现在的文字一样';
  return `改动 ${changed.length} 个SKU：${plainText(changed)}`;
}

/** A text as one line, such as a proposal in a list. */
export function plainText(value: CopyValues[CopySkill]): string {
  if (typeof value === 'string') return value;
  const parts = value.map(entry => {
    if ('text' in entry) return entry.text;
    return 'description' in entry ? entry.description : skuLabel({ ...entry });
  });
  return parts.join('；');
}

/** Separated by “；” or line breaks, as the seller has typed them. */
export function typedAudiences(text: string): CopyValues['audiences'] {
  const pieces = text.split(/[；;\n]/).map(piece => piece.trim());
  return pieces.filter(Boolean).map(description => ({ description, status: 'hypothesis' }));
}
