import type {
  ImageSlot,
  PlanningSource,
  PromptReference,
  ReferenceBindings,
} from '../../../contract/image-suite.ts';
import type { StyleDomain } from '../../../contract/source-images.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { anchorRoles } from '../../../workbench/sources/sop-source-images.ts';
import type { ImageCapability } from '../../providers/sop-image-capabilities.ts';
import type { PromptProduct, PromptSku } from './product.ts';
import { type Strategy, strategyFor } from './strategies.ts';

/** An image with everything that its prompt is made from. */
export interface PromptContext {
  input: PromptProduct;
  slot: ImageSlot;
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
  slot: ImageSlot;
  /** In the order in which the image model gets them. */
  references: PlanningSource[];
  capability: PromptContext['capability'];
}

export function buildContext({ input, slot, references, capability }: ContextParts): PromptContext {
  const domain = domainOf(slot);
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

function domainOf({ kind, recipe }: ImageSlot): StyleDomain {
  return recipe?.style_domain ?? (kind === 'main' ? 'hero' : kind);
}

/** The references that a prompt has whatever it says. */
export function photoReferences({ anchors, styles }: PromptContext): PromptReference[] {
  return [...anchors, ...styles].map(({ asset_id, sha256, role, input_index }) => ({
    kind: 'asset',
    id: asset_id,
    digest: sha256,
    role,
    input_index,
  }));
}

export function skuReferences({ sku }: PromptContext): PromptReference[] {
  return sku ? [{ kind: 'sku', id: sku.id, digest: canonicalDigest(sku) }] : [];
}

export function slotReferences({ slot }: PromptContext): PromptReference[] {
  return (slot.source_refs ?? []).map(({ kind, id, digest, revision }) => ({ kind, id, digest, revision }));
}
