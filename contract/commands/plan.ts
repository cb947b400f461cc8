import type { StyleReferences } from '../images/planned-image.ts';
import type { AdoptedProduct, ProductView } from '../products/listing-jobs.ts';
import type { CopyInfo, CopySkill } from '../products/listing-texts.ts';
import type { ExecutionPolicy, PlanScope, ReferenceStrategy, TitleSource } from '../products/plan.ts';
import type { ShownProduct } from '../products/preparation.ts';
import type { NameSource } from '../skus/spec-names.ts';
import { both, page } from './declare.ts';

/** A plan as the seller looks at it. It is refused when it has changed since. */
type ShownPlan = ShownProduct & { plan_revision: number };

/** A product's plan, from its first proposal to its adoption. */
export const planCommands = {
  'sop.preparation_plan_strategy': page.toHost<
    ShownProduct & { reference_strategy: ReferenceStrategy },
    ProductView
  >(),
  'sop.preparation_plan_generate': both.toHost<
    ShownProduct & {
      /** What the seller wants, in words. */
      content?: string;
      scope?: PlanScope;
      /** The texts go into the draft at once. */
      product_plan_mode?: boolean;
      unified_image_system?: boolean;
      image_content_version?: 2;
      /** 2 designs the images without a model. */
      image_system_version?: 2;
      style_references?: StyleReferences;
      model_id?: string;
    },
    ProductView
  >(),
  'sop.preparation_plan_adopt': page.toHost<
    ShownPlan & {
      /** The ids of forbidden words that the seller has confirmed. */
      confirmed_rule_hits?: string[];
      confirmed_claims?: string[];
      /** Take over what the seller has said about the photos since. */
      refreeze_source_images?: boolean;
      execution_policy?: ExecutionPolicy | null;
      /** Without stores and without the steps after the adoption. */
      product_plan_only?: boolean;
      defer_production?: boolean;
    },
    AdoptedProduct
  >(),
  'sop.preparation_plan_continue': page.toHost<ShownProduct, ProductView>(),
  'sop.preparation_plan_readiness_check': page.toHost<ShownPlan, ProductView>(),
  'sop.preparation_plan_title_set': page.toHost<
    ShownPlan & { title?: string; source?: TitleSource },
    ProductView
  >(),
  'sop.preparation_plan_spec_names_set': page.toHost<
    ShownPlan & { names?: string[]; source: NameSource },
    ProductView
  >(),
  'sop.preparation_plan_sku_refresh': page.toHost<
    ShownPlan & {
      spec_types?: string[];
      spec_names?: string[];
      rows: { sku_id: string; sale_content: string }[];
    },
    ProductView
  >(),
  'sop.preparation_plan_policy_save': page.toHost<
    ShownPlan & { execution_policy: ExecutionPolicy },
    ProductView
  >(),
  /** Other keys than those of a plan's texts and images are refused. */
  'sop.preparation_plan_copy_set': page.toHost<ShownPlan & Record<string, unknown>, ProductView>(),
  'sop.preparation_plan_copy_skill': page.toHost<
    ShownProduct & {
      skill: CopySkill;
      operation?: 'status' | 'generate' | 'rerun' | 'manual' | 'restore' | 'adopt';
      /** The seller's own text. */
      value?: unknown;
      option_index?: number;
      content?: string;
    },
    ProductView | CopyInfo
  >(),
  'sop.preparation_plan_copy_bulk': page.toHost<
    ShownProduct & {
      plan_revision?: number;
      operation: 'adopt' | 'save';
      values: Partial<Record<CopySkill, unknown>>;
    },
    ProductView & {
      bulk: { operation: string; updated: CopySkill[]; skipped: { skill: CopySkill; reason: string }[] };
    }
  >(),

  // No page sends the following yet.
  'sop.preparation_plan_copy_status': page.toHost<ShownProduct, CopyInfo>(),
};
