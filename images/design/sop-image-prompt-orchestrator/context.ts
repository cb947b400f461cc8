import type { ImageCapability } from '../../../contract/images/capabilities.ts';
import type { PromptReference, ReferenceBindings } from '../../../contract/images/prompts.ts';
import type { ImageInProduction, PlanningSource } from '../../../contract/images/suite.ts';
import { factText } from '../../../contract/products/fact-texts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { anchorRoles } from '../../../skus/photos/sop-source-images.ts';
import { photoOf } from '../sop-image-director/messages.ts';
import { styleDomainOf } from '../style-domain.ts';
import type { PromptFact, PromptProduct, PromptSku } from './product.ts';
import { isSetting, type Strategy, strategyFor } from './strategies.ts';

/** An image with everything that its prompt is made from. */
export interface PromptContext {
  input: PromptProduct;
  slot: ImageInProduction;
  strategy: Strategy;
  /** Photos of the product itself. */
  anchors: PromptReferencePhoto[];
  /** Photos that only show a style. */
  styles: PromptReferencePhoto[];
  bindings: ReferenceBindings;
  capability: Pick<ImageCapability, 'prompt_budget'>;
  /** Only of a SKU image. */
  sku: PromptSku | null;
}

/** A photo with its place among those that the image model gets, from 1. */
export interface PromptReferencePhoto extends PlanningSource {
  input_index: number;
}

interface ContextParts {
  input: PromptProduct;
  slot: ImageInProduction;
  /** In the order in which the image model gets them. */
  references: PlanningSource[];
  capability: PromptContext['capability'];
}

export function buildContext({ input, slot, references, capability }: ContextParts): PromptContext {
  const domain = styleDomainOf(slot);
  const chosen = input.style_references[domain];
  const allowed = slot.style_ref_ids ?? chosen?.asset_ids;
  const photos = references.map((photo, index) => ({ ...photo, input_index: index + 1 }));
  const anchors = photos.filter(({ role, planning_primary }) => anchorRoles.has(role) || planning_primary);
  const styles = photos.filter(
    ({ role, asset_id }) => role === 'style_reference' && (allowed?.includes(asset_id) ?? true),
  );
  const strategy = strategyFor(slot);
  const skuId = slot.sku_ids?.find(id => input.skus.has(id));
  return {
    input,
    slot,
    strategy,
    anchors,
    styles,
    bindings: {
      domain,
      anchor_asset_ids: anchors.map(({ asset_id }) => asset_id),
      style_asset_ids: styles.map(({ asset_id }) => asset_id),
      primary_style_asset_id:
        styles.find(({ asset_id }) => asset_id === chosen?.primary_asset_id)?.asset_id ?? null,
      inputs: [...anchors, ...styles].map(({ asset_id, input_index, role }) => ({
        id: asset_id,
        input_index,
        role,
      })),
    },
    capability,
    sku: (strategy === 'sku' && skuId !== undefined && input.skus.get(skuId)) || null,
  };
}

/** What the image model does with each photo. */
export function photoLines({ slot, strategy, anchors, styles, bindings, sku }: PromptContext): string {
  const own = sku ? anchors.filter(photo => skuIds(photo).includes(sku.id)) : [];
  const { design, planning_primary_asset_id: primaryId } = slot.recipe ?? {};
  const named = design?.evidence_binding.map(photoOf) ?? [];
  const parts = anchors.filter(({ asset_id }) => named.includes(asset_id) && asset_id !== primaryId);
  const others = anchors.filter(photo => !own.includes(photo) && !parts.includes(photo));
  const use = isSetting(strategy)
    ? '只用来配合光线和色调'
    : own.length > 0
      ? '只用来看清结构，颜色、款式和件数不照它'
      : '商品外观以此为准';
  const primary = styles.filter(({ asset_id }) => asset_id === bindings.primary_style_asset_id);
  const preferred = primary.length > 0 && styles.length > 1 ? `，以图${numbers(primary)}风格优先` : '';
  return [
    own.length > 0 && `参考图${numbers(own)}是本规格的实拍，商品外观以此为准。`,
    others.length > 0 && `参考图${numbers(others)}是商品实拍，${use}。`,
    parts.length > 0 && `参考图${numbers(parts)}拍的是文字说到的地方，这一处照它画。`,
    styles.length > 0 &&
      `参考图${numbers(styles)}仅参考构图、光线、色调和氛围${preferred}，不沿用其中的商品和文字。`,
  ]
    .filter(line => line)
    .join('');
}

function skuIds({ sku_ids = [], planning_sku_ids = [] }: PlanningSource): string[] {
  return [...sku_ids, ...planning_sku_ids];
}

function numbers(photos: PromptReferencePhoto[]): string {
  return photos.map(({ input_index }) => input_index).join('、');
}

/** Another name of its source would stand against the text on the image. */
export function skuLine({ name, specification, quantity, unit }: PromptSku): string {
  const amount = factText(quantity);
  const parts = [name || specification, amount && `数量${amount}${unit}`];
  return parts.filter(part => part).join('，') || '以实拍为准';
}

/** The facts that tell what the image's SKU is, or what all SKUs are. The given facts are told in any case. */
export function factsFor({ input, sku }: PromptContext, identity: RegExp, ids: string[] = []): PromptFact[] {
  return input.facts.filter(
    ({ id, field, text, sku_ids }) =>
      ids.includes(id) ||
      (identity.test(field) && text !== '' && (sku ? sku_ids.has(sku.id) : sku_ids.size === input.skus.size)),
  );
}

/** The references that a prompt has whatever it says. */
export function photoReferences({ anchors, styles }: PromptContext): PromptReference[] {
  return [...anchors, ...styles].map(
    ({ asset_id, sha256, role, input_index }): PromptReference => ({
      kind: 'asset',
      id: asset_id,
      digest: sha256,
      role,
      input_index,
    }),
  );
}

export function skuReferences({ sku }: PromptContext): PromptReference[] {
  return sku ? [{ kind: 'sku', id: sku.id, digest: canonicalDigest(sku) }] : [];
}

export function slotReferences({ slot }: PromptContext): PromptReference[] {
  return (slot.source_refs ?? []).map(
    ({ kind, id, digest, revision }): PromptReference => ({ kind, id, digest, revision }),
  );
}
