/*
 * Turns a product's name, or its title when the name is empty, into ranked category candidates,
 * and passes the answer through `modelAnswer` in the shape of a model's reply. The ranking itself
 * is done by `likeliestCategories`.
 */
import { requiredText } from '../../contract/payload.ts';
import type { CategoryCandidate, ClassificationOrder } from '../../contract/products/basics.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { likeliestCategories } from './likeliest-categories.ts';
import { findRevision } from './records.ts';

/** Proposes the categories whose names are most like the product's. */
export async function proposeCategory(order: ClassificationOrder, sidecar: Sidecar): Promise<object> {
  // The result isn't used: the proposal is built from the order's context.
  findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const { name, title, evidence_sources } = order.context;
  const source_refs = evidence_sources.slice(0, 1).map(({ id }) => id);
  const candidates = likeliestCategories(name || title, sidecar.categories).map((path): CategoryCandidate => {
    const leaf = path.at(-1) ?? '';
    const reason = `商品名称与类目“${leaf}”最接近`;
    // Made from the whole path, so equal leaf names in different branches get different ids, and
    // the same path keeps its id.
    return {
      id: canonicalDigest(path).slice(0, 16),
      name: leaf,
      path,
      reason,
      evidence: [name],
      source_refs,
    };
  });
  // The order of the candidates decides. Without any, the recommendation is undefined and the
  // alternatives are empty.
  const [recommended_category, ...alternative_categories] = candidates;
  const answer = {
    kind: 'PRODUCT',
    recommended_category,
    alternative_categories,
    candidates,
    evidence_summary: `按商品名称“${name}”推荐`,
    source_refs,
  };
  return modelAnswer(answer, sidecar);
}
