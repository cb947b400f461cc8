import type { ImagePromptAction, ImagePromptAnswers } from '../images/image-prompt-form.ts';
import type { DraftEdit, ImageDraft, PlanMaterial } from '../images/plan-draft.ts';
import type { StoreStyleProfile, StoreStyleVisual } from '../images/store-styles.ts';
import type { RuleHit } from '../products/forbidden-words.ts';
import type { ProductView } from '../products/listing-jobs.ts';
import type { ShownProduct } from '../products/preparation.ts';
import { page } from './declare.ts';

/** The planned images of a product, the image styles of the stores, and instructions for image models. */
export const imagePlansCommands = {
  'sop.preparation_image_workbench': page.toHost<
    ShownProduct & {
      operation: 'get' | 'create' | 'save' | 'generate' | 'start' | 'save_as' | 'switch';
      plan_revision?: number;
      draft_revision?: number;
      /** What the seller has changed in the draft. */
      patch?: DraftEdit;
      image_system_version?: 2;
      profile_id?: string;
      /** The next three name a new version. A repeated `operation_id` makes no second one. */
      plan_name?: string;
      description?: string;
      operation_id?: string;
      image_plan_id?: string;
      /** For "start": the ids of the `words_to_confirm` that the seller has confirmed. */
      confirmed_rule_hits?: string[];
    },
    ProductView & {
      materials: PlanMaterial[];
      /** Forbidden words that "start" refuses until the seller has confirmed each. Empty for most products. */
      words_to_confirm: RuleHit[];
      image_request_id?: string;
      idempotent?: true;
      generate_summary?: { generated_count: number; failed: ImageDraft['refresh_failures'] };
    }
  >(),
  'sop.preparation_style_profiles': page.toHost<{ id: string }, StoreStyleProfile[]>(),
  'sop.preparation_style_profile_save': page.toHost<
    ShownProduct & {
      store_id: string;
      base_revision: number;
      visual: StoreStyleVisual;
      evidence: string;
    },
    StoreStyleProfile
  >(),
  'sop.image_prompt': page.toHost<ImagePromptAction, ImagePromptAnswers[keyof ImagePromptAnswers]>(),
};
