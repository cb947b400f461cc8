/*
 * Turns a prepared product and its draft into the frozen input that titles are written from.
 * capture reads the confirmed parts, then checks the selling points, the title and the critical
 * facts in that order, so the first failure decides the refusal. Only when all three pass are the
 * digests computed and the result copied and frozen.
 */
import type { SellingPoint } from '../../contract/images/planned-image.ts';
import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { isFilled } from '../../contract/payload.ts';
import { PRODUCT_NAME } from '../../contract/products/attributes-from-facts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { FrozenFact, TitleInput, TitleSku } from '../../contract/rounds/frozen-source.ts';
import { frozen } from '../../platform/frozen.ts';
import { refuse } from '../../platform/refusal.ts';
import { withDigests } from '../../platform/source-digests.ts';
import { readConfirmed } from './confirmed-product.ts';

const NAME_FIELDS = ['商品名', '商品名称'];
/**
 * Has no g flag, so test() keeps no position from one fact to the next.
 */
const FOR_TITLES = /title|标题|关键概念/;

/** Takes what the titles of a round may rest on from a prepared product. */
export function capture(job: ListingJob, draft: Draft): TitleInput {
  const { origin, adopted, facts, fact_sources, skus, sku_copy } = readConfirmed(job, draft, '标题');
  const rows = skus.map(titleSku);
  const { title = '', selling_points = [] } = adopted;
  requireSupport(selling_points, facts);
  // Spreading counts code points, so a character that takes two UTF-16 units counts once, where
  // title.length would give 2.
  if (title !== draft.form.title || [...title].length !== TITLE_LENGTH)
    throw refuse('已采用标题与当前Builder或长度规则不一致');
  const critical = facts.filter(isCritical);
  if (critical.length === 0) throw refuse('没有明确标记为标题关键概念的已确认事实，拒绝推断');

  const input = withDigests({
    contract: 'title-input-v3' as const,
    ...origin,
    job_id: origin.source_job_id,
    builder_id: origin.source_builder_id,
    title,
    confirmed_facts: facts.map(({ id, value }) => ({
      fact_id: id,
      concept: value,
      confirmed: true as const,
    })),
    fact_sources,
    sku: rows,
    facts,
    selling_points,
    skus: rows,
    sku_copy,
    critical_concepts: critical.map(({ id }) => id),
    critical_concept_details: critical.map(({ id, value }) => ({
      id: `fact:${id}`,
      text: value,
      source: 'confirmed_fact' as const,
      fact_id: id,
    })),
  });
  // The copy comes first, so freezing can't reach the objects that readConfirmed handed over.
  return frozen(structuredClone(input));
}

/**
 * Leaves the key source_sku_code out when the code is empty or missing, instead of storing an
 * undefined value.
 */
function titleSku({ id, code, value1, value2, source_sku_code }: DraftSku): TitleSku {
  return { id, code, value1, value2, ...(source_sku_code && { source_sku_code }) };
}

function requireSupport(points: SellingPoint[], facts: FrozenFact[]): void {
  const known = new Set(facts.map(({ id }) => id));
  // The length check is needed because every() is true for an empty list: a point that cites no
  // fact would pass. An empty list of points is accepted.
  const isSupported = ({ text, fact_ids }: SellingPoint) =>
    isFilled(text) && fact_ids.length > 0 && fact_ids.every(id => known.has(id));
  if (!points.every(isSupported)) throw refuse('已采用的卖点缺少已确认的商品事实作依据');
}

/** Whether a fact says what the product is. Each title has to name one of these. */
function isCritical({ id, field, requires = '' }: FrozenFact): boolean {
  // One match is enough. JSON.stringify lets requires be a list or an object as well as a text; a
  // missing one becomes a pair of quotes and matches nothing.
  return (
    NAME_FIELDS.includes(field.trim()) ||
    id.trim().toLowerCase() === PRODUCT_NAME ||
    FOR_TITLES.test(JSON.stringify(requires).toLowerCase())
  );
}
