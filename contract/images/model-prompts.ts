import type { ImageDesign } from './designs.ts';

/** What an image model is told, and what that was made from. */
export interface PromptBundle {
  prompt: string;
  prompt_digest: string;
  /** The prompt of the first attempt. Later ones keep it and add what has to be better. */
  base_prompt: string;
  base_prompt_digest: string;
  orchestrator_version: string;
  strategy: string;
  hard_constraints: Record<string, unknown>;
  dependency_refs: PromptReference[];
  reference_bindings: ReferenceBindings;
  /** The only texts that may appear in the image. */
  visible_text: string[];
  /** What a second attempt has to do better; empty in the first. */
  retry_correction: string;
  provider_budget: {
    final_chars: number;
    /** Texts that had no room, and those that would have misled buyers. */
    omitted_copy_refs?: object[];
    filtered_copy_refs?: object[];
  };

  /** The next ones are only for an image that was designed: the design that the prompt tells. */
  planned?: ImageDesign;
  /** What has to change in it for a second attempt. */
  repair_contract?: Record<string, unknown>;
}

/** Something that a prompt was made from. */
export interface PromptReference {
  kind: string;
  id: string;
  digest: string;
  revision?: number;
  role?: string;
  input_index?: number;
  part?: number;
}

/** The photos that a prompt names, in the order in which the image model gets them. */
export interface ReferenceBindings {
  domain: string;
  anchor_asset_ids: string[];
  style_asset_ids: string[];
  primary_style_asset_id: string | null;
  inputs: { id: string; input_index: number; role?: string }[];
}

/** A prompt without its text. A plan with many images stays small, and still notices when its prompts change. */
export interface CompactPrompt {
  prompt_digest: string | null;
  /** In characters. */
  prompt_chars: number;
  orchestrator_version: string;
  strategy: string | null;
  dependency_refs: PromptReference[];
}
