/*
 * Builds a complete draft from planned images and the product's current state, and computes the
 * digest by which a changed draft is recognised. Settings come from the plan, then from the
 * earlier draft, then from defaults, while the fields that describe the images' design come from
 * the plan alone. Each image is bound to its references, then the prompts and detail items are
 * added, and the digest is taken last. The helpers for contents and slots are exported, so that an
 * existing draft can be brought up to date without building it anew.
 */
import type { BaseRevisions, ImageDraft, MaterialSelection } from '../../../contract/images/plan-draft.ts';
import type { ContentReference, CopyEntry, ImageSlot } from '../../../contract/images/planned-image.ts';
import { confirmedFacts, factText, skuValues } from '../../../contract/products/confirmed-facts.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { only } from '../fields.ts';
import {
  audiencesOf,
  descriptionOf,
  factsOf,
  type PlannedProduct,
  sellingPointsOf,
} from '../planned-product.ts';
import { sourcesSnapshot } from './photos-in-plan.ts';
import { contentReferences, LONGEST_EXCERPT, skuDisplay } from './planned-values.ts';
import { productionHistory } from './production-history.ts';
import { attachPromptBundles } from './prompt-digests.ts';
import { noStyles, syncStyleDomains } from './style-photos.ts';
import { withDetailItems } from './summary.ts';

/** What a draft is built from. Settings that it doesn't have are taken from the earlier draft. */
export interface DraftPlan
  extends Partial<Pick<ImageDraft, (typeof PLANNED)[number] | (typeof SETTINGS)[number]>> {
  images: ImageSlot[];
}

/** They belong to the images of a plan, so no earlier draft can have them. */
const PLANNED = [
  'detail_plan',
  'image_support',
  'image_system_version',
  'image_content_version',
  'visual_dna',
  'director',
  'prompt_orchestrator_version',
] as const;

/**
 * A field listed here outlives a rebuild when the plan doesn't give it. One in PLANNED is lost
 * unless the plan gives it again.
 */
const SETTINGS = [
  'material_selection',
  'style_references',
  'style_domains',
  'style_primary_edits',
  'reference_mode',
  'count_contract',
  'design_qa_version',
] as const;

const NOTHING_SELECTED: MaterialSelection = {
  primary_asset_id: null,
  auxiliary_asset_ids: [],
  detail_asset_ids: [],
  sku_bindings: {},
  asset_roles: {},
};

/** A draft of the planned images, bound to the product as it is now. Its prompts are made, too. */
export function buildDraft(
  product: PlannedProduct,
  plan: DraftPlan,
  earlier: ImageDraft | null = null,
): ImageDraft {
  const { preparation, sources } = product;
  // Later spreads win. If the earlier draft has the reference mode 'reference' and the plan says
  // nothing about it, 'reference' stays; with no earlier draft it is 'none'.
  const settings = {
    material_selection: NOTHING_SELECTED,
    style_references: noStyles(),
    style_domains: {},
    style_primary_edits: {},
    reference_mode: 'none' as const,
    ...(earlier && only(earlier, SETTINGS)),
    ...only(plan, SETTINGS),
  };
  // The order of the fields matters: the synchronised style references must follow the settings,
  // which hold the unsynchronised ones. The revision is one more than the earlier draft's, so a
  // first draft gets 1.
  const draft = attachPromptBundles(
    {
      version: 1,
      revision: (earlier?.revision ?? 0) + 1,
      base_revisions: currentRevisions(product),
      source_bindings: sourcesSnapshot(sources),
      ...plannedContents(product, earlier),
      domains: earlier?.domains ?? noStyles(),
      ...settings,
      style_references: syncStyleDomains(
        settings.style_references,
        sources,
        settings.style_domains,
        settings.material_selection.asset_roles,
      ),
      ...only(plan, PLANNED),
      images: bindSlots(product, plan.images, earlier),
      deleted_images: earlier?.deleted_images ?? [],
      preserved: productionHistory(preparation),
      digest: '',
    },
    product,
  );
  // Detail items are part of what the digest covers, so they have to be added before it is
  // computed.
  const result = withDetailItems(draft);
  return { ...result, digest: draftDigest(result) };
}

/**
 * The revisions that a draft was built on. A product that has no revision yet counts as 0.
 */
export function currentRevisions({ preparation, builder_revision }: PlannedProduct): BaseRevisions {
  return {
    preparation_revision: preparation.revision ?? 0,
    plan_revision: preparation.operation_plan?.revision ?? 0,
    builder_revision,
  };
}

/** What a draft's images are planned from, as it is now. */
export function plannedContents(
  product: PlannedProduct,
  earlier: ImageDraft | null = null,
): Pick<ImageDraft, 'description' | 'facts' | 'sku_display' | 'content_sources'> {
  const facts = confirmedFacts(factsOf(product));
  const sku_display = skuDisplay(product);
  // The digest covers the whole description but only an excerpt is stored, so a change beyond the
  // cut still shows in the digest.
  const description = descriptionOf(product);
  const excerpt = description.slice(0, LONGEST_EXCERPT);
  return {
    description: {
      version: earlier?.description.version ?? 1,
      digest: canonicalDigest(description),
      excerpt,
      id: product.preparation.copy_skills?.description?.adopted?.id ?? null,
    },
    facts: facts.map(({ id, field, value }) => ({ id, field, digest: canonicalDigest(value) })),
    sku_display,
    content_sources: {
      selling_points: joined(sellingPointsOf(product).map(({ text }) => text)),
      scenes: joined(audiencesOf(product).map(audience => `${audience.description}（推断）`)),
      description: excerpt,
      facts: joined(facts.map(({ field, value }) => `${field}：${factText(value)}`)),
      sku: joined(sku_display.rows.map(skuValues)),
    },
  };
}

/** Ties planned images to what they are planned from, as it is now. */
export function bindSlots(
  product: PlannedProduct,
  slots: readonly ImageSlot[],
  earlier: Pick<ImageDraft, 'images'> | null = null,
): ImageSlot[] {
  const referencesOf = contentReferences(product, sourcesSnapshot(product.sources));
  return slots.map(slot => {
    // Found by id and not by position, so an image that has moved keeps its binding.
    const before = earlier?.images.find(({ id }) => id === slot.id);
    return bindSlot(slot, referencesOf(slot), before);
  });
}

/**
 * Leaves the stored digest out, so a finished draft can be checked by computing it again. The
 * revision is included: two drafts that differ in nothing else have different digests.
 */
export function draftDigest({ digest: _, ...draft }: ImageDraft): string {
  return canonicalDigest(draft);
}

type BoundSlot = WithFields<ImageSlot, 'material_binding_version' | 'source_refs' | 'copy_entries'>;

/** The image's texts keep their binding when they change. */
function bindSlot(slot: ImageSlot, source_refs: ContentReference[], before?: ImageSlot): BoundSlot {
  const entry: Required<Omit<CopyEntry, 'binding_id'>> = {
    text: slot.copy,
    fact_ids: slot.fact_ids,
    source_refs: source_refs.filter(({ kind }) => kind === 'asset'),
  };
  // The slot's own entry goes before that of the earlier draft, and only the first one found
  // counts. With neither, the id is the first 24 characters of a digest over the slot id, the
  // text, its facts and its photos. Whatever entries the slot had, the result has a single one,
  // made from the slot's current copy.
  const [bound] = [...(slot.copy_entries ?? []), ...(before?.copy_entries ?? [])];
  const binding_id =
    bound?.binding_id ?? canonicalDigest({ slot_id: slot.id, index: 0, ...entry }).slice(0, 24);
  return { ...slot, material_binding_version: 1, source_refs, copy_entries: [{ ...entry, binding_id }] };
}

/**
 * Empty texts are dropped so that no separators stand side by side: 'a', '' and 'b' give 'a；b'. No
 * texts give an empty string.
 */
function joined(texts: string[]): string {
  return texts.filter(text => text !== '').join('；');
}
