import type { Draft } from '../../contract/listings/drafts.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { OfRound, Trusted } from '../../contract/rounds/actions.ts';
import { frozenSku, type SourceCapture } from '../../contract/rounds/frozen-source.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { isUnchanged } from '../../platform/source-digests.ts';
import type { Kind, Records } from '../database.ts';
import { listedDrafts } from '../drafts/records.ts';
import { factsForAll } from '../drafts/words-from-facts.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import {
  type FrozenSource,
  findRound,
  linksOf,
  readTexts,
  type StoredLink,
  type StoredRound,
  saveLink,
  saveRound,
  saveTexts,
  type TextsOfLink,
} from './records.ts';
import { generalPoints, productDraft } from './source-listing.ts';

/** What prepared products have lent their rounds, apart from these because it is large. */
const CAPTURES: Kind<SourceCapture> = { name: 'round_captures' };

/** Fails unless what the host lends is whole, and says the same as the listing. */
export function requireListed(capture: SourceCapture, draft: Draft): void {
  const { feishu_parent_record_id, source_job_id, builder_id, producer_digests, title, sku } = capture;
  if (feishu_parent_record_id !== draft.steps?.product?.id || builder_id !== draft.id)
    throw refuse('这是另一个商品的资料，不能用在这里', 'other_product');
  const isWhole = [title, sku].every(
    input =>
      input.source_job_id === source_job_id && input.source_builder_id === builder_id && isUnchanged(input),
  );
  const isNamed =
    producer_digests.title_input_v3 === title.snapshot_digest &&
    producer_digests.sku_input_v2 === sku.snapshot_digest;
  const isListed = canonicalDigest((draft.form.skus ?? []).map(frozenSku)) === sku.sku_digest;
  if (!isWhole || !isNamed || !isListed)
    throw refuse('商品资料和已确认的不一致，请重新读取后再试', 'capture_changed');
}

/** Before it is authorised, a product is only there for its rounds. */
export function requireBound({ state }: Draft): void {
  if (state === 'ready') throw refuse('这个商品已加入上架列表，不能再按准备资料生成链接', 'authorised');
  if (state !== 'created') throw refuse('商品记录还没有创建好，请先完成商品准备', 'not_created');
}

/** The source of a round, with what was confirmed about the product in place of what its listing tells. */
export function withCapture(source: FrozenSource, capture: SourceCapture): FrozenSource {
  const { source_job_id: job_id, title } = capture;
  const concepts = title.facts.filter(({ id }) => title.critical_concepts.includes(id));
  // Others only have to stand in titles, and may not say what the product is.
  const names = concepts.filter(({ requires }) => !requires);
  const general = new Set(factsForAll(factsOfCapture(capture), title.skus).map(({ id }) => id));
  const points = title.selling_points.filter(({ fact_ids }) => fact_ids.every(id => general.has(id)));
  return {
    ...source,
    selling_points: generalPoints(points, title.skus),
    prepared: { job_id, names: (names.length > 0 ? names : concepts).map(({ value }) => value) },
  };
}

export function factsOfCapture({ title }: SourceCapture): ProductFact[] {
  // Those of a source table are named after its SKUs.
  const isOfSku = (field: string) =>
    title.skus.some(({ source_sku_code: code }) => code && field.endsWith(` ${code}`));
  return title.facts.map(({ id, field, value, source, sku_ids, requires }) => ({
    id,
    field,
    value,
    source,
    sku_ids,
    requires,
    status: 'confirmed',
    matrix: isOfSku(field),
  }));
}

export function readCapture(records: Records, { plan_id }: OfRound): SourceCapture | undefined {
  return records.read(CAPTURES, plan_id);
}

export function saveCapture(records: Records, { plan_id }: OfRound, capture: SourceCapture): void {
  records.write(CAPTURES, plan_id, capture);
}

/** Gives a round what the host lends now. A title that was written from other facts says so until it is decided on. */
export function renewCapture(request: OfRound & Partial<Trusted>, { records }: Sidecar): void {
  const { _trusted_electron_capture: capture } = request;
  if (!capture) return;
  const round = findRound(records, request);
  requireListed(capture, productDraft(records, round));
  const earlier = readCapture(records, round);
  if (earlier?.title.snapshot_digest === capture.title.snapshot_digest) return;
  saveCapture(records, round, capture);
  const source = withCapture(round.source, capture);
  saveRound(records, { ...round, source, revision: round.revision + 1 });
  if (earlier?.title.facts_digest === capture.title.facts_digest) return;
  const facts = factsOfCapture(capture);
  const withFacts = ({ form, preparation }: TextsOfLink) => ({
    form,
    preparation: { ...preparation, facts },
  });
  for (const link of linksOf(records, round)) {
    const { adopted, ...texts } = readTexts(records, link);
    saveTexts(records, link, {
      ...texts,
      ...withFacts(texts),
      adopted: adopted && withFacts(adopted),
    });
    if (link.title.current_title) saveLink(records, { ...link, title: { ...link.title, is_outdated: true } });
  }
}

/** What has become of the product that a round was bound to. */
export function sourceStanding(
  { parent_record_id, source, frozen }: StoredRound,
  links: readonly StoredLink[],
  records: Records,
): { source_notice: string; source_blocked: boolean } {
  if (!source.prepared || frozen) return { source_notice: '', source_blocked: false };
  if (!listedDrafts(records).some(({ product_id }) => product_id === parent_record_id))
    return { source_notice: '这个商品已删除，这些链接不能再修改和上架', source_blocked: true };
  const outdated = links.filter(({ active, title }) => active && title.is_outdated);
  const names = outdated.map(({ display_index }) => display_index).join('、');
  const source_notice = names && `商品资料改过，链接 ${names} 的标题请重写，图片和SKU上的字也请核对`;
  return { source_notice, source_blocked: false };
}
