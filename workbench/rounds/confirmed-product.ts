import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { isFilled } from '../../contract/payload.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { PlannedSkuText, ProductPlan } from '../../contract/products/plan.ts';
import type { PreparationRecord, ProductFact } from '../../contract/products/preparation.ts';
import type { FactSource, FrozenFact, SourceOrigin } from '../../contract/rounds/frozen-source.ts';
import { refuse } from '../../platform/refusal.ts';
import { skuFactIds } from '../../skus/tables/sku-facts.ts';
import { isConfirmed } from '../plan/confirmed-draft.ts';

/** A product as its seller has confirmed it, with all that its titles and its SKUs may rest on. */
export interface ConfirmedProduct {
  origin: SourceOrigin;
  adopted: ProductPlan;
  facts: FrozenFact[];
  fact_sources: (FactSource & { source: string })[];
  skus: DraftSku[];
  /** The texts that the SKUs have now. */
  sku_copy: PlannedSkuText[];
}

const COPY_FIELDS = ['id', 'value1', 'value2', 'fact_ids'];

/** Fails when anything is missing, unconfirmed or out of date. Nothing is guessed. `use` says what the product is read for. */
export function readConfirmed(job: ListingJob, draft: Draft, use: '标题' | 'SKU'): ConfirmedProduct {
  const { id, builder_id, preparation } = job;
  const { form, revision: builder_revision } = draft;
  if (!builder_id || !preparation) throw refuse(`${use}事实输入缺少商品准备任务或Builder资料`);
  const { state, adopted, revision: plan_revision, adopted_at } = preparation.operation_plan ?? {};
  if (state !== '已采用方案' || !adopted) throw refuse(`商品方案尚未采用，不能创建${use}事实输入`);
  if (adopted.schema_version !== 1) throw refuse('已采用商品方案版本无效');
  if (plan_revision === undefined || !adopted_at) throw refuse('已采用的商品方案缺少版本或采用时间');
  const { revision } = preparation;
  if (revision === undefined || !isConfirmed(preparation, draft))
    throw refuse('商品准备资料未按当前Builder版本确认');

  const facts = frozenFacts(preparation.facts);
  const { category1 = '', category2 = '', category3 = '' } = form;
  // With a single specification, local programs may leave out the second text.
  const skus = (form.skus ?? []).map(sku => ({ ...sku, value2: sku.value2 ?? '' }));
  requireNamedSkus(skus);
  return {
    origin: {
      source_job_id: id,
      source_builder_id: builder_id,
      adopted_state: 'adopted',
      plan_revision,
      adopted_at,
      preparation_revision: revision,
      builder_revision,
      category: [category1, category2, category3],
    },
    adopted,
    facts,
    fact_sources: facts.map(fact => ({
      fact_id: fact.id,
      source: fact.source,
      source_id: fact.source_id ?? fact.source,
      source_revision: fact.source_revision ?? revision,
    })),
    skus,
    sku_copy: copyOfSkus(preparation, skus),
  };
}

function frozenFacts(facts: ProductFact[] = []): FrozenFact[] {
  if (facts.length === 0) throw refuse('缺少商品事实');
  return facts.map((fact, index) => {
    const { id, field, value, source, status, requires, sku_ids } = fact;
    // Local programs may say more exactly where a fact comes from.
    const { source_id, source_revision } = fact as Partial<FrozenFact>;
    const texts = [id, field, value, source, source_id ?? source];
    if (status !== 'confirmed' || !texts.every(isFilled))
      throw refuse(`商品事实第${index + 1}条未确认或缺少来源`);
    return {
      id,
      field,
      value,
      source,
      ...(source_id && { source_id }),
      ...((source_revision ?? null) !== null && { source_revision }),
      ...(requires && { requires }),
      ...(sku_ids && { sku_ids }),
    };
  });
}

function requireNamedSkus(skus: DraftSku[]): void {
  if (skus.length === 0 || new Set(skus.map(({ id }) => id)).size < skus.length)
    throw refuse('SKU为空或SKU身份重复');
  const unnamed = skus.findIndex(({ id, code, value1 }) => ![id, code, value1].every(isFilled));
  if (unnamed >= 0) throw refuse(`第${unnamed + 1}个SKU缺少编码或规格文字，请在商品填写页补齐`);
}

/**
 * The plan's texts have to be those of the SKUs. For a SKU of a source table, a fact says them. The seller's own texts, and those
 * of a template, rest on none.
 */
function copyOfSkus(preparation: PreparationRecord, skus: DraftSku[]): PlannedSkuText[] {
  const { facts = [], operation_plan } = preparation;
  const { sku_copy = [] } = operation_plan?.adopted ?? {};
  const known = new Set(facts.map(({ id }) => id));
  const isCopyOf = (row: PlannedSkuText, { value1, value2 }: DraftSku) =>
    Object.keys(row).every(key => COPY_FIELDS.includes(key)) &&
    row.value1 === value1 &&
    row.value2 === value2 &&
    row.fact_ids.every(id => known.has(id));
  const rows = new Map(sku_copy.map(row => [row.id, row]));
  return skus.map(sku => {
    const row = rows.get(sku.id);
    if (!row || !isCopyOf(row, sku) || sku_copy.length !== skus.length)
      throw refuse('已采用SKU方案未逐条绑定当前SKU、规格和确认事实');
    return row.fact_ids.length > 0 ? row : { ...row, fact_ids: skuFactIds(preparation, sku) };
  });
}
