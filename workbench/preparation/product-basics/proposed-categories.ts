/*
 * Builds what a model gets to see when it looks for a product's category, and turns its untyped
 * answer into the ProductClassification that is stored. context() only reads the job and the draft
 * form. normalizeClassification() accepts several shapes of answer and sends them through
 * candidatesOf(), which gives each usable entry a name, a path and an id. The ids tie the parts
 * together: they decide which candidate is recommended and keep it out of its own alternatives.
 */
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type {
  CategoryCandidate,
  ClassificationContext,
  ProductClassification,
} from '../../../contract/products/category-and-benchmark.ts';
import type { ListingJob } from '../../../contract/products/listing-jobs.ts';
import { canonicalDigest, writtenDigest } from '../../../platform/digest.ts';

/**
 * Ten candidates less the recommended one leave nine alternatives.
 */
const MOST_CANDIDATES = 10;
const MOST_ALTERNATIVES = 9;

/** What a model may know about a product to find its category. Of the facts, only those that the seller has confirmed. */
export function context({
  job,
  form,
  attachments = [],
}: {
  job: Pick<ListingJob, 'preparation'>;
  form: DraftForm;
  attachments?: Attachment[];
}): ClassificationContext {
  const { name = '', source = '', facts = [] } = job.preparation ?? {};
  const { title = '', description = '', skus = [] } = form;
  // The defaults replace only undefined. Other fields of a SKU are not passed on.
  const sku = skus.map(({ id = '', value1 = '', value2 = '', code = '' }) => ({ id, value1, value2, code }));
  // A SKU's texts are joined without the empty ones: value1 "红", value2 "" and code "A1" give "红 /
  // A1". A SKU without an id can't be cited as evidence, but still appears in `sku`. Sources with
  // an empty summary are dropped at the end.
  const evidence = [
    { id: 'product-name', kind: 'product_name', summary: name },
    { id: 'raw-source', kind: 'raw_source_summary', summary: source },
    { id: 'listing-title', kind: 'title', summary: title },
    { id: 'listing-description', kind: 'description', summary: description },
    ...sku
      .filter(({ id }) => id)
      .map(({ id, ...texts }) => ({
        id: `sku-${id}`,
        kind: 'sku',
        summary: Object.values(texts).filter(Boolean).join(' / '),
      })),
  ];
  return {
    name,
    source,
    title,
    description,
    facts: facts
      .filter(({ status }) => status === 'confirmed')
      .map(({ id, field, value, source }) => ({ id, field, value, source })),
    sku,
    raw_source_summary: source,
    attachments: attachments.map(({ id, name, sha256, dimensions = null }) => ({
      id,
      name,
      sha256,
      dimensions,
    })),
    evidence_sources: evidence.filter(({ summary }) => summary),
  };
}

/** A model's answer as it is stored. What the seller has adopted before stays adopted. */
export function normalizeClassification(
  result: unknown,
  { existing }: { existing?: ProductClassification | null },
): ProductClassification {
  // An answer of the wrong type is treated as an empty one: it gives no candidates and a null
  // recommendation instead of an exception.
  const answer = isRecord(result) ? result : {};
  const { recommended_category: recommended, alternative_categories: others } = answer;
  // The first array wins even if it is empty, so an empty `candidates` hides a filled
  // `recommendations`.
  const listed = [answer.candidates, answer.recommendations].find(Array.isArray);
  const proposed = listed ?? [recommended, ...asList(others)];
  // The cut comes after unusable entries are gone, so they don't use up any of the ten places.
  const candidates = candidatesOf(proposed, /[>/／]/).slice(0, MOST_CANDIDATES);
  const recommendedId = isRecord(recommended) && asText(recommended.id);
  // Ids of candidates are never empty, so a recommendation without an id matches none and the
  // first candidate is taken. Without a list of candidates, the recommended category was put first
  // for this.
  const first = candidates.find(({ id }) => id === recommendedId) ?? candidates[0] ?? null;
  // Names of single levels can contain a "/".
  const alternatives = Array.isArray(others) ? candidatesOf(others, /[>／]/) : candidates;
  const { current_adopted = null, adopted_at } = existing ?? {};
  return {
    version: 1,
    kind: 'PRODUCT',
    recommended_category: first,
    alternative_categories: alternatives.filter(({ id }) => id !== first?.id).slice(0, MOST_ALTERNATIVES),
    current_adopted_category: current_adopted,
    current_adopted,
    ...(adopted_at && ({ adopted_at } satisfies Partial<ProductClassification>)),
    candidates,
    evidence_summary: asText(answer.evidence_summary),
    source_refs: texts(answer.source_refs),
    updated_at: new Date().toISOString(),
    request_digest: asText(answer.request_digest) || canonicalDigest(candidates),
  };
}

/** Leaves out entries without a name or a path. */
function candidatesOf(entries: unknown[], separator: RegExp): CategoryCandidate[] {
  return entries.filter(isRecord).flatMap(entry => {
    const name = (asText(entry.name) || asText(entry.label)).trim();
    // An array is taken level by level, while a text is split. Without a path the name serves as
    // one: "家居>收纳" gives the levels "家居" and "收纳", and the name stays whole.
    const path = Array.isArray(entry.path)
      ? texts(entry.path)
      : (asText(entry.path) || name)
          .split(separator)
          .map(level => level.trim())
          .filter(Boolean);
    if (!name || path.length === 0) return [];
    const evidence = texts(entry.evidence);
    // A made-up id depends only on name and path, so the same category gets the same id again and
    // can be compared across lists.
    return {
      id: asText(entry.id) || writtenDigest([name, path]).slice(0, 16),
      name,
      path,
      reason: asText(entry.reason) || asText(entry.evidence) || evidence.join('；'),
      evidence,
      source_refs: texts(entry.source_refs),
    };
  });
}

function texts(list: unknown): string[] {
  return asList(list).map(asText).filter(Boolean);
}
