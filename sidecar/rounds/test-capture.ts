/*
 * Makes a source capture out of a draft and a map of facts, with no host involved. Facts and SKU
 * texts go into two inputs, one for titles and one for SKUs, which have the fields of `source` in
 * common. `withDigests` seals each of them, and the capture repeats both snapshot digests, so a
 * field altered after sealing would no longer agree with them.
 */
import type { Draft } from '../../contract/drafts.ts';
import type {
  FrozenFact,
  SkuInput,
  SourceCapture,
  SourceDigests,
  TitleInput,
} from '../../contract/rounds/frozen-source.ts';
import { withDigests } from '../../platform/source-digests.ts';

/** What the host lends of a product with these confirmed facts. `changes` are made before it is sealed. */
export function captureOf(
  { id, revision, form, steps }: Draft,
  told: Record<string, string>,
  { selling_points = [], ...changes }: Partial<SkuInput & Pick<TitleInput, 'selling_points'>> = {},
): SourceCapture {
  // "商品名称" gets a fixed id, by which the critical concepts of the title are found below; "材质"
  // becomes "fact-材质". Without a product name among the facts, there are no critical concepts.
  const facts = Object.entries(told).map(
    ([field, value]): FrozenFact => ({
      id: field === '商品名称' ? 'product-name' : `fact-${field}`,
      ...{ field, value, source: '商品资料模板' },
    }),
  );
  const { title = '', category1 = '', category2 = '', category3 = '', spec1 = '', spec2 = '' } = form;
  const texts = (form.skus ?? []).map(({ id, code, value1, value2 }) => ({ id, code, value1, value2 }));
  const source = {
    ...{ source_job_id: 'job-1', source_builder_id: id, adopted_state: 'adopted' as const },
    ...{ plan_revision: 3, adopted_at: '2026-03-01T08:00:00Z', preparation_revision: 9 },
    ...{ builder_revision: revision, category: [category1, category2, category3], facts },
  };
  const names = facts.filter(({ id }) => id === 'product-name');
  const titleInput = withDigests<Omit<TitleInput, keyof SourceDigests>>({
    ...source,
    ...{ contract: 'title-input-v3', job_id: 'job-1', builder_id: id, title, selling_points },
    confirmed_facts: facts.map(({ id, value }) => ({ fact_id: id, concept: value, confirmed: true })),
    ...{ fact_sources: [], sku: texts, skus: texts, sku_copy: [] },
    critical_concepts: names.map(({ id }) => id),
    critical_concept_details: names.map(({ id, value }) => ({
      ...{ id: `fact:${id}`, text: value, source: 'confirmed_fact', fact_id: id },
    })),
  });
  // `changes` comes last, so it can replace any field here, even `skus` or `facts`. The title
  // input keeps its own values, and of the third argument it gets the selling points alone.
  const skuInput = withDigests<Omit<SkuInput, keyof SourceDigests>>({
    ...source,
    ...{ contract: 'sku-input-v2', specs: [spec1, spec2], sku_text_rules: null },
    ...{ fact_sources: [], adopted_sku_copy: [] },
    skus: (form.skus ?? []).map(sku => {
      const { id, code, source_sku_code = '', value1, value2, price, stock, image } = sku;
      return { id, code, source_sku_code, value1, value2, price, stock, image };
    }),
    ...changes,
  });
  return {
    contract: 'multi-link-freeze-source-v1',
    feishu_parent_record_id: steps?.product?.id ?? '',
    ...{ source_job_id: 'job-1', builder_id: id, title: titleInput, sku: skuInput },
    producer_digests: {
      title_input_v3: titleInput.snapshot_digest,
      sku_input_v2: skuInput.snapshot_digest,
    },
  };
}
