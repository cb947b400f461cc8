import type { Packed } from '../packed.ts';
import type { CompactPrompt, PromptReference } from './model-prompts.ts';
import type { ImageDraft, PlanStatus } from './plan-draft.ts';
import type { ContentReference, ImageSlot } from './planned-image.ts';

/** A version of a product's image plan that the seller has saved under a name. */
export interface NamedImagePlan {
  image_plan_id: string;
  /** The id of the product's job. */
  product_id: string;
  plan_name: string;
  description: string;
  plan_status: PlanStatus;
  created_at: string;
  updated_at: string;
  /** The plan that this one was made from. */
  origin_plan_id: string | null;
  origin_product_id: string | null;
  clone_mode: 'current' | 'save_as' | 'create_from_existing_plan';
  /** Other products can start from the plan. */
  template_capable: boolean;
  current_revision: number;
  /** What the images depend on, each once. */
  source_refs: Partial<ContentReference | PromptReference>[];
  /** Only in plans that were saved earlier: the same value as `source_refs`. */
  dependency_refs?: NamedImagePlan['source_refs'];
  prompt_digest: PromptSummary;
  config_digest: string;
  config: ImagePlanConfig;
  /** Images were ordered from the plan. It never changes any more. */
  readonly: boolean;
  readonly_snapshot?: Packed<ImageDraft>;
  /** What was made from the plan: fields of the product's plan. */
  production_link?: Packed<Record<string, unknown>>;
  /** The frozen plan that the seller goes on from. The product stands by what was made from that one meanwhile. */
  production_plan_id?: string;
  /** The client's name for the request that has made the plan. A repeated request finds it again. */
  operation_id?: string | null;
  operation_digest?: string;
  /** Of the edit that came with the request. */
  save_as_digest?: string;
}

/** The same as clients see it in a list: without the images. */
export type ListedImagePlan = Partial<
  Omit<NamedImagePlan, 'config' | 'readonly_snapshot' | 'production_link' | 'source_refs' | 'dependency_refs'>
> & { product_name?: string };

export interface PromptSummary {
  refs: { id: string; prompt_digest: CompactPrompt['prompt_digest'] }[];
  slots: number;
  digest: string;
}

/** Which images a plan has, and what the seller has made of them. The rest is planned again from the product. */
export interface ImagePlanConfig
  extends Partial<
    Pick<
      ImageDraft,
      | 'image_system_version'
      | 'image_content_version'
      | 'count_contract'
      | 'material_selection'
      | 'style_references'
      | 'reference_mode'
      | 'style_domains'
      | 'style_primary_edits'
      | 'image_support'
      | 'design_qa_version'
      | 'visual_dna'
      | 'director'
      | 'detail_plan'
    >
  > {
  version: 1 | 2;
  images: Partial<ImageSlot>[];
  deleted_images: Partial<ImageSlot>[];
}
