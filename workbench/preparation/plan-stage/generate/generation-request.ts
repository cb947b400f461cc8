import type { Payload } from '../../../../contract/commands/index.ts';
import type { StyleReferences } from '../../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { asText, isFilled } from '../../../../contract/payload.ts';
import { PLAN_SCOPES, type PlanScope } from '../../../../contract/products/plan.ts';
import type { SkuRuleOptions } from '../../../../contract/skus/spec-names.ts';
import { canonicalDigest } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import type { Services, Work } from '../../work.ts';
import { directionOf } from '../usual-direction.ts';

/** What the seller wants to have proposed. */
export interface GenerationRequest extends ImageSettings {
  scope: PlanScope;
  /** In words. */
  content: string;
  /** The texts of a whole plan go into the draft at once. */
  fills_draft: boolean;
  model_id?: string;
  /** The marketplace's names for the SKUs' specs. Undefined when the draft's own are enough. */
  spec_rules?: SkuRuleOptions;
}

interface ImageSettings {
  /** Templates draw the images where possible. With version 2, their texts come from the product's data. */
  is_unified: boolean;
  image_content_version: 1 | 2;
  /** The images are designed without a model. */
  is_designed: boolean;
  style_references?: StyleReferences;
}

/** Counts the changes in how plans are made. A plan that was made otherwise is proposed anew. */
const GENERATOR_VERSION = 8;

export async function readRequest({ draft, body }: Work, { invoke }: Services): Promise<GenerationRequest> {
  const scope = PLAN_SCOPES.find(known => known === (body.scope ?? 'full'));
  if (!scope) throw refuse('商品方案修改范围无效');
  const { form } = draft;
  const isProductPlan = body.product_plan_mode === true || !isFilled(body.content);
  const spec_rules = isProductPlan
    ? undefined
    : await invoke('builder.spec_options', {
        store_id: asText(form.store_id),
        categories: categoryNames(form),
      });
  return {
    scope,
    content: directionOf(body),
    fills_draft: isProductPlan && scope === 'full',
    ...readImageSettings(body),
    model_id: isFilled(body.model_id) ? body.model_id : undefined,
    spec_rules,
  };
}

function readImageSettings(body: Payload): ImageSettings {
  return {
    is_unified: body.unified_image_system === true,
    image_content_version: body.image_content_version === 2 ? 2 : 1,
    is_designed: body.image_system_version === 2 && (body.scope ?? 'full') === 'full',
    style_references: (body.style_references ?? undefined) as StyleReferences | undefined,
  };
}

/** Whether images are proposed. Only then does a model look at the photos. */
export function concernsImages(scope: PlanScope): boolean {
  return scope === 'full' || scope === 'images';
}

/** What is known of the names that the specs of the draft's SKUs can have. */
export function specRules(
  { spec_rules }: GenerationRequest,
  { form }: Pick<ProductDraft, 'form'>,
): SkuRuleOptions {
  const names = [form.spec1, form.spec2].filter(isFilled);
  return spec_rules ?? { names, source_kind: 'current_builder_form', complete: false };
}

/** The digest of everything that a proposal is made from. */
export function requestDigest(
  preparation: Preparation,
  draft: ProductDraft,
  request: GenerationRequest,
): string {
  const { reference_strategy, product_reference, facts, attachments, material_template } = preparation;
  const { scope, content, is_unified, is_designed, image_content_version, style_references } = request;
  // The same rules have other times whenever they are read.
  const { captured_at: _read, expires_at: _end, ...spec_options } = specRules(request, draft);
  return canonicalDigest({
    generator_version: GENERATOR_VERSION,
    scope,
    content,
    reference_strategy: reference_strategy ?? 'optimized',
    reference: product_reference,
    form: draft.form,
    facts,
    attachments: attachments.map(({ id, sha256 }) => [id, sha256]),
    source: preparation.plan_source ?? preparation.source_fallback,
    reference_bindings: material_template?.reference_bindings ?? [],
    spec_options,
    is_designed,
    ...(is_unified && { image_content_version, style_references }),
  });
}
