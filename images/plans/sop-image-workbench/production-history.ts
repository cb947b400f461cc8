/*
 * Condenses a preparation record into ids, states and digests, filling gaps with null, an empty
 * list or an empty record. `promote` archives the result beside the new draft, taken from the
 * record as it was before the promotion.
 */
import type {
  PlanSummary,
  ProductionHistory,
  SourceImageSummary,
} from '../../../contract/images/plan-draft.ts';
import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { only } from '../fields.ts';

/** What has been planned, ordered and delivered for a product so far. It stays short: the records themselves stand elsewhere. */
export function productionHistory(preparation: PreparationRecord): ProductionHistory {
  const { operation_plan = {}, confirmed, requests = {}, receipts = {}, lineage = {} } = preparation;
  const { proposed, adopted } = operation_plan;
  // An adopted plan's photo list wins even when it is empty; the confirmed one steps in only if
  // there is none. A lineage entry `a` without fields becomes id 'a', revision null and the digest
  // of the entry itself.
  return {
    proposed: proposed ? planSummary(proposed) : null,
    adopted: adopted ? planSummary(adopted) : null,
    source_image_refs: (adopted?.source_images ?? confirmed?.source_images ?? []).map(sourceSummary),
    requests: mapValues(requests, request =>
      only(request, ['id', 'module', 'state', 'input_digest', 'accepted_digest', 'request_id']),
    ),
    receipts: mapValues(receipts, ({ request_id, fingerprint }, id) => ({ id, request_id, fingerprint })),
    lineage: mapValues(lineage, (entry, id) => ({
      id: entry.id ?? id,
      digest: entry.digest ?? canonicalDigest(entry),
      revision: entry.revision ?? null,
    })),
  };
}

/**
 * The digest covers the whole plan, so it can also tell apart plans whose other summary fields are
 * equal.
 */
function planSummary(plan: ProductPlan): PlanSummary {
  const { image_draft_version_id = null, source_images = [] } = plan;
  return {
    id: null,
    revision: null,
    state: null,
    image_draft_version_id,
    digest: canonicalDigest(plan),
    source_images: source_images.map(sourceSummary),
  };
}

function sourceSummary({ id, asset_id, sha256, role, sku_ids = [] }: SourceImage): SourceImageSummary {
  return { id, asset_id, sha256, role, sku_ids };
}

/**
 * The key is passed on because receipts take their id from it, and lineage entries without an id
 * do too.
 */
function mapValues<Value, Result>(
  record: Record<string, Value>,
  change: (value: Value, key: string) => Result,
): Record<string, Result> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value, key)]));
}
