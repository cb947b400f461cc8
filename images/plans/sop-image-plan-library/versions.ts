/*
 * Turns a draft into a named version in the product's preparation record, finds the active
 * version, and makes a version the one being worked on. A version keeps a compacted copy of its
 * draft, with references and digests taken from that same draft. The draft being edited lives
 * apart from it, in the operation plan, and carries the version's identity. Adding a version
 * doesn't activate it: that takes a call of activate with the version that addPlan returned. Both
 * change the given preparation object in place and leave saving to the caller.
 */
import { randomUUID } from 'node:crypto';
import type { PromptReference } from '../../../contract/images/model-prompts.ts';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ContentReference } from '../../../contract/images/planned-image.ts';
import type { NamedImagePlan, PromptSummary } from '../../../contract/images/saved-plans.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { only } from '../fields.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { draftDigest } from '../sop-image-workbench/index.ts';
import { compactDraft } from './stored-version.ts';

/** The part of a version that follows its draft. */
type Content = Pick<NamedImagePlan, 'source_refs' | 'prompt_digest' | 'config_digest' | 'config'>;

/** What tells versions apart that are made in different ways. */
type Origin = Pick<NamedImagePlan, 'plan_name' | 'clone_mode'> &
  Partial<
    Pick<NamedImagePlan, 'description' | 'production_plan_id' | 'operation_id' | 'operation_digest'>
  > & {
    /** The version that the new one is made from. */
    from?: NamedImagePlan;
  };

/** What a draft says about the version that it belongs to. */
export const identityKeys = [
  'image_plan_id',
  'plan_name',
  'plan_status',
  'plan_readonly',
  'current_revision',
] as const satisfies (keyof ImageDraft)[];

/**
 * Gives undefined when the product has no versions or when the active id matches none of them.
 */
export function activePlan({
  image_plans = [],
  active_image_plan_id,
}: PreparationRecord): NamedImagePlan | undefined {
  return image_plans.find(({ image_plan_id }) => image_plan_id === active_image_plan_id);
}

/**
 * The earlier version is taken out of the origin, so only its two ids are stored and not the whole
 * version inside the new one. The origin is spread after the empty description, which it may
 * replace, and before the status, times and content, which it can't.
 */
export function addPlan(
  { id: product_id, preparation }: PlannedProduct,
  draft: ImageDraft,
  { from, ...origin }: Origin,
): NamedImagePlan {
  const now = new Date().toISOString();
  const plan: NamedImagePlan = {
    image_plan_id: randomUUID(),
    product_id,
    description: '',
    ...origin,
    plan_status: 'active',
    created_at: now,
    updated_at: now,
    origin_plan_id: from?.image_plan_id ?? null,
    origin_product_id: from?.product_id ?? null,
    template_capable: true,
    current_revision: 1,
    ...contentOf(draft),
    readonly: false,
  };
  preparation.image_plans = [...(preparation.image_plans ?? []), plan];
  return plan;
}

/** Makes a version the one that the seller works on. */
export function activate({ preparation }: PlannedProduct, plan: NamedImagePlan, draft: ImageDraft): void {
  const { image_plan_id, plan_name, plan_status, readonly: plan_readonly, current_revision } = plan;
  const identity: Required<Pick<ImageDraft, (typeof identityKeys)[number]>> = {
    image_plan_id,
    plan_name,
    plan_status,
    plan_readonly,
    current_revision,
  };
  // The version's identity comes last, so that it replaces the one a draft brings along from
  // another version. The digest is taken after that, because it covers these fields too.
  const image_draft: ImageDraft = { ...draft, ...identity };
  preparation.active_image_plan_id = image_plan_id;
  preparation.operation_plan = {
    ...preparation.operation_plan,
    image_draft: { ...image_draft, digest: draftDigest(image_draft) },
  };
}

export function contentOf(draft: ImageDraft): Content {
  const config = compactDraft(draft);
  return {
    source_refs: referencesOf(draft),
    prompt_digest: promptSummary(draft),
    config_digest: canonicalDigest(config),
    config,
  };
}

/** What the images depend on, each once. */
function referencesOf({ source_bindings, images }: ImageDraft): NamedImagePlan['source_refs'] {
  const references: (ContentReference | PromptReference)[] = [
    ...source_bindings.map(
      ({ asset_id, sha256 }): PromptReference => ({ kind: 'asset', id: asset_id, digest: sha256 }),
    ),
    ...images.flatMap(({ source_refs = [], prompt_bundle }) => [
      ...source_refs,
      ...(prompt_bundle?.dependency_refs ?? []),
    ]),
  ];
  // Reduced to the same five fields first, so that their JSON can serve as the key. The same photo
  // with and without a role stays as two references.
  const short = references.map(reference => only(reference, ['kind', 'id', 'digest', 'revision', 'role']));
  return [...new Map(short.map(reference => [JSON.stringify(reference), reference])).values()];
}

/**
 * Images without a prompt digest are left out: with three images of which two have prompts, slots
 * is 2.
 */
function promptSummary({ images }: ImageDraft): PromptSummary {
  const refs = images.flatMap(({ id, prompt_bundle }) => {
    const prompt_digest = prompt_bundle?.prompt_digest;
    return prompt_digest ? { id, prompt_digest } : [];
  });
  return { refs, slots: refs.length, digest: canonicalDigest(refs) };
}
