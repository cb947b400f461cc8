/*
 * Judges each adopted text of a listing and gathers what still stands in the way of using it.
 * copyInfo first gets a reason per skill from skillInfos, then adds the hits of forbidden words
 * and the conflicts between SKU texts and their originals. Reasons and blocking hits become
 * blocking items, and these alone decide whether the texts are complete; the remaining findings
 * are warnings. A digest of the confirmed facts ties texts that the program wrote to the facts
 * behind them, so a change of those facts makes such texts outdated.
 */
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { confirmedFacts } from '../../../contract/products/confirmed-facts.ts';
import type { RuleHit } from '../../../contract/products/forbidden-words.ts';
import {
  COPY_SKILLS,
  type CopyConflict,
  type CopyInfo,
  type CopySkill,
  type CopySkillInfo,
  type CopySkills,
  type CopyWarning,
} from '../../../contract/products/listing-texts.ts';
import type { BlockingItem } from '../../../contract/products/plan-readiness.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/products/preparation.ts';
import { areOfSkus } from '../../../contract/skus/original-texts.ts';
import { values } from '../../../contract/skus/sop-sku-limits.ts';
import { adoptedTexts, currentPlan } from '../../../images/plans/planned-product.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { factConflictWarnings } from '../../../skus/texts/sop-sku-copy/index.ts';
import { blockingRuleHits, ruleHits } from './find-forbidden-words.ts';

type Entry<Skill extends CopySkill> = NonNullable<CopySkills[Skill]>;
/**
 * The adopted text without null, so a fault check can read its value at once. Whoever calls such a
 * check has to rule out a missing text first.
 */
type Adopted<Skill extends CopySkill> = NonNullable<Entry<Skill>['adopted']>;

/** The source of texts that the program itself has adopted. */
export const SYSTEM_SOURCE = 'system_default';

const RECOMMENDED_POINTS = 6;
const FORBIDDEN_WORD = 'copy_advertising_blocker';
/**
 * Doubles as a marker: blockingItem compares a reason with this constant to choose the seller's
 * next step, so the wording must come from here and not be typed again elsewhere.
 */
const OUTDATED = '已确认事实或SKU发生变化，需重新生成文案';

const LABELS: Record<RuleHit['field'], string> = {
  title: '平台标题',
  selling_points: '核心卖点',
  sku_copy: 'SKU文案',
  description: '商品描述',
  audiences: '目标人群',
  images: '文案',
};

/**
 * What the checks need besides the text itself: the ids of the confirmed facts, and the form with
 * its current SKUs.
 */
interface Product {
  factIds: Set<string>;
  form: DraftForm;
}

/** Why an adopted text can't be used; empty when it can. */
const FAULTS: { [Skill in CopySkill]: (adopted: Adopted<Skill>, product: Product) => string } = {
  // The stored rule result counts only for the exact title it was made for. A title edited after
  // its check no longer equals title_rule.title and has to be checked again.
  title: ({ value, title_rule }) =>
    !value.trim() || !title_rule?.valid || title_rule.title !== value
      ? '标题还没有通过平台规则检查，请修改后重新采用'
      : '',
  // An empty list is a fault, and so is one blank point or one fact id that isn't confirmed any
  // more.
  selling_points: ({ value }, { factIds }) =>
    value.length === 0 ||
    value.some(({ text, fact_ids }) => !text.trim() || fact_ids.some(id => !factIds.has(id)))
      ? '核心卖点格式无效或引用了不存在的已确认事实'
      : '',
  sku_copy: skuTextFault,
  description: ({ value }) => (value.trim() ? '' : '商品描述不能为空'),
  audiences: ({ value }) =>
    value.some(({ status }) => status !== 'hypothesis') ? '目标人群必须保留 hypothesis 推断标记' : '',
};

/**
 * Looks at the adopted rows and also at SKUs of the form that have no row yet. Blank SKUs are
 * reported first, because generating again can't help there: with a row for s1 only and a new s2
 * without any text, the seller is asked to fill in s2. If s2 has at least one of its two values,
 * areOfSkus decides.
 */
function skuTextFault({ value }: Adopted<'sku_copy'>, { form }: Product): string {
  const ids = new Set(value.map(({ id }) => id));
  const added = values(form).filter(({ id }) => !ids.has(id));
  // No model knows what a new SKU is.
  if ([...value, ...added].some(({ value1, value2 }) => !value1.trim() && !value2.trim()))
    return '有SKU还没有规格文字，请在SKU表格里填写，或移除这个SKU';
  return areOfSkus(value, form) ? '' : 'SKU文案与当前SKU不一致，请重新生成或采用';
}

/** Which texts of a listing are complete, and what has to be done about the others. */
export function copyInfo(preparation: PreparationRecord, form: DraftForm = {}): CopyInfo {
  const { copy_skills = {} } = preparation;
  const skills = skillInfos(preparation, form);
  const hits = ruleHits(adoptedTexts(preparation), preparation.operation_plan?.rule_words);
  const blocking = blockingRuleHits(hits);
  // Compares by identity, so it relies on blockingRuleHits handing back the same hit objects it
  // was given.
  const rule_warnings = hits.filter(hit => !blocking.includes(hit));
  const fact_conflict_warnings = factConflicts(preparation, form);
  const adopted = copy_skills.audiences?.adopted;
  // An adopted list wins even when it is empty; the plan's audiences are used only when nothing is
  // adopted.
  const audiences = adopted?.value ?? currentPlan({ preparation }).audiences ?? [];

  // A skill adds at most one item, as skillInfos stops at the first reason, while every blocking
  // hit adds its own. Audiences that skillInfos left out have no reason and add nothing.
  const blocking_items = [
    ...COPY_SKILLS.flatMap(skill => {
      const { reason } = skills[skill] ?? {};
      return reason ? blockingItem(faultCode(skill, copy_skills[skill]), skill, reason) : [];
    }),
    ...blocking.map(hit => blockingItem(FORBIDDEN_WORD, hit.field, reasonOf(hit))),
  ];
  return {
    version: 1,
    skills,
    audiences,
    audiences_status: audiences.length > 0 ? adopted?.source || SYSTEM_SOURCE : 'missing',
    completed: blocking_items.length === 0,
    blocking_items,
    warnings: [
      ...fact_conflict_warnings,
      ...rule_warnings.map((hit): CopyWarning => {
        return { code: 'copy_rule_warning', section: 'copy', reason: reasonOf(hit), ...hit };
      }),
      ...fewPoints(copy_skills),
    ],
    prohibited_term_hits: blocking,
    rule_warnings,
    fact_conflict_warnings,
  };
}

/** Of what the confirmed facts say. */
export function factsDigest(facts: ProductFact[]): string {
  // Only these six fields count. A change to anything else in a fact leaves the digest, and with
  // it the texts, as they are.
  return canonicalDigest(
    confirmedFacts(facts).map(({ id, field, value, status, requires, sku_ids }) => {
      return { id, field, value, status, requires, sku_ids };
    }),
  );
}

/** Texts that the program has written itself are outdated with the facts that they were written from. */
export function isOutdated({ source, facts_digest }: Adopted<CopySkill>, present: () => string): boolean {
  // The present digest comes as a function because it is needed last: texts from another source,
  // or without a stored digest, are never outdated here and cost no hashing.
  return source === SYSTEM_SOURCE && Boolean(facts_digest) && facts_digest !== present();
}

function skillInfos(preparation: PreparationRecord, form: DraftForm): CopyInfo['skills'] {
  const { copy_skills = {}, facts = [] } = preparation;
  const factIds = new Set(confirmedFacts(facts).map(({ id }) => id));
  let digest: string | undefined;
  // Hashes the facts on first use and keeps the result for the remaining skills.
  const present = () => {
    digest ??= factsDigest(facts);
    return digest;
  };

  // The order matters: an invalidated entry is outdated even if nothing is adopted, and the fault
  // checks run only on a text that exists and is still current.
  function reasonFor<Skill extends CopySkill>(skill: Skill, entry: Partial<Entry<Skill>>): string {
    const adopted = entry.adopted as Adopted<Skill> | undefined;
    if (entry.invalidated || (adopted && isOutdated(adopted, present))) return OUTDATED;
    if (!adopted) return '尚未采用文案';
    return FAULTS[skill](adopted, { factIds, form });
  }

  const infos = COPY_SKILLS.flatMap(skill => {
    const entry = copy_skills[skill] ?? {};
    // Audiences with just a candidate do get an entry, and then block as not adopted until the
    // seller decides.
    const { adopted = null, candidate = null } = entry;
    // A listing doesn't need audiences.
    if (skill === 'audiences' && !adopted && !candidate) return [];
    const reason = reasonFor(skill, entry);
    const completed = reason === '';
    const status = completed ? 'completed' : 'needs_attention';
    const source = adopted?.source || candidate?.source || '';
    const info: CopySkillInfo = { status, completed, candidate, adopted, source, reason };
    return [[skill, info]];
  });
  return Object.fromEntries(infos);
}

/**
 * Only the stored flag gives copy_invalidated. A title that is outdated by its digest gets
 * copy_title_invalid, and blockingItem still recognises it by its reason.
 */
function faultCode(skill: CopySkill, { invalidated, adopted }: Partial<Entry<CopySkill>> = {}): string {
  if (invalidated) return 'copy_invalidated';
  return adopted ? `copy_${skill}_invalid` : `copy_${skill}_missing`;
}

function blockingItem(code: string, field: RuleHit['field'], reason: string): BlockingItem {
  const name = LABELS[field];
  // The first match wins. For example, copy_title_missing gives 请先采用平台标题, and a faulty title that
  // is neither missing nor outdated falls through to the last line.
  const user_action =
    (code.endsWith('_missing') && `请先采用${name}`) ||
    (code === FORBIDDEN_WORD && `请先改掉${name}里的违禁词`) ||
    (reason === OUTDATED && `商品有改动，请核对${name}`) ||
    `请补充或修改${name}`;
  return { code, section: 'copy', field, reason, user_action };
}

function reasonOf({ label, word }: RuleHit): string {
  return `${label}命中${word}`;
}

/** The adopted SKU texts that say the opposite of the source. */
function factConflicts({ copy_skills, sku_copy }: PreparationRecord, form: DraftForm): CopyConflict[] {
  const rows = copy_skills?.sku_copy?.adopted?.value ?? [];
  // Without stored originals, the rows of the form serve as the source, keyed by SKU id as the
  // adopted rows are looked up.
  const originals = sku_copy?.originals ?? Object.fromEntries(values(form).map(row => [row.id, row]));
  return factConflictWarnings(rows, originals).map(conflict => ({
    code: 'fact_conflict_warnings',
    section: 'copy',
    field: 'sku_copy',
    reason: conflict.message,
    ...conflict,
  }));
}

/**
 * No points at all give no warning, since that already blocks as missing or faulty. Three points
 * give one warning, six give none.
 */
function fewPoints({ selling_points }: CopySkills): CopyWarning[] {
  const { length = 0 } = selling_points?.adopted?.value ?? [];
  if (length === 0 || length >= RECOMMENDED_POINTS) return [];
  const reason = `卖点不到 ${RECOMMENDED_POINTS} 条，建议再补几条`;
  return [{ code: 'selling_points_below_recommendation', reason }];
}
