/** What a delivered image was made from, and by whom. */
export interface LineageRecord {
  schema_version: 1;
  source_refs: SourceRef[];
  recipe_digest: string;
  component_refs: ComponentRef[];
  transform: unknown;
  renderer_id: string;
  renderer_version: string;
  /** The call that an image service was paid for; null when the image was drawn here. */
  attempt: {
    id: string | null;
    body_hash: string | null;
    task_id: string | null;
    provider_request_id: string | null;
  } | null;
  output_sha256: string;
}

/** A photo as an order froze it. */
export interface SourceRef {
  id: string;
  sha256: string;
  role: string;
  sku_ids: string[];
}

/** A picture that was put into the image, beside the photo of the product. */
export interface ComponentRef {
  type: 'card_source' | 'scene_card_receipt' | 'detail_visual_receipt' | 'detail_background';
  id: string;
  sha256: string | null;
}

/** The photos that the images of an order may be made from. */
export interface LineageRequirement {
  schema_version: 1;
  required: true;
  frozen_source_refs: SourceRef[];
}
