import type { ImageCapability } from '../../../contract/images/capabilities.ts';
import type { PromptReference, ReferenceBindings } from '../../../contract/images/model-prompts.ts';
import type { ImageInProduction, PlanningSource } from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { anchorRoles } from '../photos/sop-source-images.ts';
import { styleDomainOf } from '../style-domain.ts';
import { type Strategy, strategyFor } from './image-kinds.ts';
import type { PromptFact, PromptProduct, PromptSku } from './product.ts';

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
