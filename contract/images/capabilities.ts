/** The kinds of image services that the program knows. */
export type ImageProtocol = 'jimeng46_cv' | 'seedream_images_v3' | 'ark_seedream_5_flash';

/** What an image service takes and how it behaves. Only what is known of a protocol is there. */
export interface ImageCapability {
  provider: string;
  /** A short name for the model that sellers may type. */
  model_alias?: string;
  model_id?: string;
  base_url?: string;
  endpoint_path?: string;
  auth?: string;
  reference_input_limit: number;
  /** From this number on, the photos are sent as a list. */
  reference_input_min_for_multi?: number;
  size_modes?: readonly string[];
  /** Width times height, smallest and largest. */
  pixel_total_range?: readonly [number, number];
  /** Width by height, smallest and largest. */
  aspect_ratio_range?: readonly [number, number];
  response_formats?: readonly string[];
  stream?: boolean;
  /** A request that was sent can be asked for later. */
  supports_query?: boolean;
  /** The service notices by itself that a request was repeated. */
  provider_idempotency?: boolean;
  timeout_ms?: number;
  timeout_source?: string;
  version?: string;
  model_version?: string;
  /** One request may make several images that belong together. */
  sequential_image_generation?: boolean;
  unknown_result?: string;
  idempotency?: string;
  prompt_budget?: PromptBudget;
  source_url?: string;
  source: string;
}

/** The same with its protocol, as `capabilityFor` answers it. */
export interface ProtocolCapability extends ImageCapability {
  protocol: ImageProtocol;
}

export interface PromptBudget {
  /** A longer prompt is refused, never cut. */
  readonly hard_max_chars: number | null;
  readonly recommended_zh_chars: number | null;
  readonly recommended_en_words: number | null;
  readonly source_url: string;
}
