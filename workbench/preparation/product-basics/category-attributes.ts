/*
 * Fills a product's attributes under the marketplace's rules for its category. The rules come
 * first: readCategoryRules fetches them and keepCategoryRules freezes them into the preparation.
 * Only with rules that still hold can proposeAttributes ask a model and fillAttributes apply the
 * suggestions, each checked against a confirmed fact. The seller's own entries take the separate
 * path of saveAttributes, which needs no rules.
 */
import type { AnswerTo, Sent } from '../../../contract/commands/on-products.ts';
import type {
  AttributeDefinition,
  AttributeFillRequest,
  AttributeRequest,
  AttributeSchema,
  AttributeSuggestion,
  PlatformRules,
} from '../../../contract/listings/category-rules.ts';
import { categoryNames, type DraftAttribute } from '../../../contract/listings/drafts.ts';
import { isRecord, isTooDeep } from '../../../contract/payload.ts';
import type { FrozenCategoryRules } from '../../../contract/products/preparation.ts';
import { trimmed } from '../../../contract/readiness/draft-parts.ts';
import { isAdopted } from '../../../images/plans/planned-product.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { changed, markChanged, saveForm } from '../changes.ts';
import { requireListedStore } from '../listed-stores.ts';
import { forgetAnswer, paidAnswer, unlessRefused } from '../paid-text-answers.ts';
import { viewProduct } from '../product-view.ts';
import { readinessIssues } from '../readiness.ts';
import type { Preparation, ProductDraft } from '../record.ts';
import type { ActionStep, Services, Step, Work } from '../work.ts';
import { currentRules, isOfDraft } from './category-rules.ts';

/** An attribute that a model has filled in from a fact. */
interface FilledAttribute extends DraftAttribute {
  source?: 'ai';
  /** The id of the fact. */
  evidence_id?: string;
}

interface Filling {
  suggestions: AttributeSuggestion[];
  notice: string;
}

/** What a model is paid for here. */
const ATTRIBUTES = 'attributes';

/** Reads what the marketplace asks about the products of the draft's category. */
export const readCategoryRules: Step<AttributeSchema, Sent<'category_rules'>> = async (
  { job, draft, body },
  services,
) => {
  if (isAdopted(job.preparation.operation_plan))
    throw refuse('已采用方案不可静默更新属性规则，请新建版本后刷新');
  const { store_id } = draft.form;
  if (!store_id) throw refuse('请先选择并保存目标店铺');
  await requireListedStore(services, store_id);
  const categories = categoryNames(draft.form);
  // One blank level is enough to refuse, since the request names the category by its levels.
  if (!categories.every(Boolean)) throw refuse('请先保存完整三级类目');
  const force_refresh = body.force_refresh === true;
  const request: AttributeRequest = { store_id, categories, read_platform: true, force_refresh };
  return services.invoke('builder.category_attributes', request);
};

export async function keepCategoryRules(
  work: Work,
  services: Services,
  answer: AttributeSchema,
): Promise<AnswerTo<'category_rules'>> {
  const { job, draft, persist } = work;
  const rules = answer as PlatformRules;
  // Tests the answer against the draft before anything is written, with the same isOfDraft that
  // currentRules applies at each later use.
  if (!isOfDraft(rules, draft) || !rules.platform)
    throw refuse('属性规则与当前店铺或内置类目身份不一致，未应用');
  const { fields = [], ...others } = rules;
  // Covers only the category and its fields, so rules read again with nothing but a later expiry
  // get the same hash.
  const hash = canonicalDigest({ category: rules.category, fields });
  const category_rules: FrozenCategoryRules = { ...others, fields, hash };
  // Must come before the readiness check below, which is handed the job and so gets it with the
  // new rules.
  job.preparation.category_rules = category_rules;
  // What the seller has confirmed may lack an attribute that the marketplace demands.
  if (readinessIssues(job, draft).some(({ field }) => field === 'attributes'))
    job.preparation.confirmed = null;
  await persist();
  return { ...(await viewProduct(services, job, draft)), category_rules };
}

/** Asks a model which attributes the confirmed facts answer. */
export const proposeAttributes: Step<Filling, Sent<'attribute_ai_fill'>> = async (
  { job, draft, body },
  services,
) => {
  const { preparation } = job;
  if (isAdopted(preparation.operation_plan)) throw refuse('已采用方案不可静默修改属性，请新建版本后填写');
  // Refuses lapsed rules before the model is asked and paid.
  const { store_id, category, fields } = requireRules(preparation, draft);
  // What decides the answer is kept apart from the draft's id and revision, which are added only
  // for the call. The seller's overwrite_ai isn't part of it either: it matters only when the
  // suggestions are applied.
  const question: Omit<AttributeFillRequest, 'id' | 'revision'> = {
    model_id: typeof body.model_id === 'string' ? body.model_id : undefined,
    context: { store_id, category, fields, evidence: evidenceOf(preparation), refill: body.refill === true },
  };
  const { id, revision } = draft;
  return paidAnswer(services, job, ATTRIBUTES, question, () =>
    services.invoke('builder.sop_attribute_fill', { id, revision, ...question }),
  );
};

/** Takes over what a confirmed fact really says. What the seller has entered stays. */
export async function fillAttributes(
  work: Work<Sent<'attribute_ai_fill'>>,
  services: Services,
  { suggestions, notice }: Filling,
): Promise<AnswerTo<'attribute_ai_fill'>> {
  const { job, draft, persist } = work;
  // Rules expire by the clock, so they are looked up again here and may be refused although the
  // question was allowed.
  const { fields } = requireRules(job.preparation, draft);
  const { attributes, applied_count } = await unlessRefused(work, ATTRIBUTES, () =>
    withSuggestions(work, fields, suggestions),
  );

  // With nothing applied, the form is neither saved nor marked as changed, and the view shows the
  // draft as it was. The paid answer is still forgotten and that is persisted.
  let current = draft;
  if (applied_count > 0) {
    current = await saveForm(services, work, { ...draft.form, attributes });
    markChanged(job, current);
  }
  forgetAnswer(job, ATTRIBUTES);
  await persist();
  const view = await viewProduct(services, job, current);
  return { ...view, attribute_ai_result: { applied_count, notice: notice ?? '' } };
}

/**
 * Goes through the suggestions in order and works on a copy of the attributes. With an empty 材质 in
 * the form and a confirmed fact 材质 = 陶瓷, a suggestion of 陶瓷 citing that fact fills the entry and
 * the count becomes 1; a suggestion of 玻璃 citing the same fact is skipped.
 */
function withSuggestions(
  { job, draft, body }: Work<Sent<'attribute_ai_fill'>>,
  fields: FrozenCategoryRules['fields'],
  suggestions: AttributeSuggestion[],
): { attributes: FilledAttribute[]; applied_count: number } {
  const evidence = evidenceOf(job.preparation);
  // A shallow copy is enough, because entries are replaced below and never altered in place.
  const attributes: FilledAttribute[] = [...draft.form.attributes];
  let applied_count = 0;
  for (const suggestion of suggestions) {
    const { name, value, evidence_id } = suggestion;
    const field = fields.find(field => field.name === name);
    const fact = evidence.find(({ id }) => id === evidence_id);
    // The rules must know the attribute, and the cited fact must be about that same attribute: a
    // true fact about another field supports nothing.
    if (!field || fact?.field !== name || !isSupported(suggestion, fact.value, field)) continue;
    const index = attributes.findIndex(attribute => attribute.name === name);
    const known = attributes[index];
    // Only a value marked as the model's own can be replaced, and only on request. An entry
    // without that mark counts as the seller's.
    const mayReplace = body.overwrite_ai === true && known?.source === 'ai';
    // A value of nothing but spaces counts as empty and may be filled.
    if (trimmed(known?.value) && !mayReplace) continue;
    // An unknown name is appended at the end, since its index is -1. A later suggestion for the
    // same name finds this entry: it is skipped once the value is filled, or with overwrite_ai
    // replaces it and is counted again.
    attributes[known ? index : attributes.length] = { ...known, name, value, source: 'ai', evidence_id };
    applied_count += 1;
  }
  return { attributes, applied_count };
}

/** Takes over the attributes as the seller has filled them in. */
export const saveAttributes: ActionStep<'attributes_save'> = async (work, services) => {
  const { job, draft, body } = work;
  const { attributes } = body;
  if (!isAttributes(attributes)) throw refuse('商品属性结构无效', 400);
  // The saved draft, not the one in work, goes on to changed and to the view.
  const saved = await saveForm(services, work, { ...draft.form, attributes });
  await changed(work, saved);
  return viewProduct(services, job, saved);
};

/**
 * Each entry needs a name and a value that are texts, though both may be empty. An empty list
 * passes too.
 */
function isAttributes(sent: unknown): sent is DraftAttribute[] {
  return (
    Array.isArray(sent) &&
    !isTooDeep(sent) &&
    sent.every(entry => isRecord(entry) && [entry.name, entry.value].every(text => typeof text === 'string'))
  );
}

function requireRules(preparation: Preparation, draft: ProductDraft): FrozenCategoryRules {
  const rules = currentRules(preparation, draft);
  if (!rules) throw refuse('属性规则已过期，或不属于当前店铺和类目，请先刷新属性规则');
  return rules;
}

/**
 * Serves both the question and the check of its answer, so a fact that loses its confirmation in
 * between no longer supports a suggestion. Values go out untrimmed, and isSupported compares them
 * exactly.
 */
function evidenceOf({ facts }: Preparation) {
  return facts
    .filter(({ id, field, value, status }) => id && field && value.trim() && status === 'confirmed')
    .map(({ id, field, value }) => ({ id, field, value, confirmed: true as const }));
}

/** Where the marketplace has a list of values, the fact was searched for in it. */
function isSupported(
  { value, search_term, platform_candidate }: AttributeSuggestion,
  fact: string,
  { searchable, type }: AttributeDefinition & { searchable?: boolean },
): boolean {
  // For the fact 陶瓷, a search for 陶瓷 that found 陶瓷制品 supports the value 陶瓷制品, though it differs
  // from the fact. A search for any other term supports nothing.
  if (searchable || type === 'select' || type === 'multi_select')
    return fact === search_term && platform_candidate === value;
  // Without a list the value must repeat the fact to the letter.
  return fact === value;
}
