import type { ImagePlanState, ImageSlotState } from './making.ts';

/** All that helps to understand why an image service gave no image. It contains no secret. */
export interface ProviderDiagnostic {
  version: number;
  at: string;
  plan_id: string;
  slot_id: string;
  attempt_id: string | null;
  profile_id: string;
  provider: string;
  model_id: string;
  endpoint_host: string;
  endpoint_path: string;
  http_status: number | null;
  provider_request_id: string;
  provider_code: string | null;
  provider_message: string | null;
  category: string;
  category_label: string;
  /** What the seller can do, in words. */
  next_action: string;
  request_body_hash: string | null;
  prompt_length: number | null;
  prompt_budget: Record<'recommended_zh_chars' | 'recommended_en_words' | 'hard_max_chars', number | null>;
  width: number | null;
  height: number | null;
  aspect_ratio: number | null;
  reference_image_count: number;
  reference_binding_digest: string;
  retry_semantics: string;
  result_state: string;
  content_type: string | null;
  response_text?: string;
  response_hash?: string;
  parser_error?: string;
}

/** With these answers, the image service refuses the image's own texts, photos or size. Others concern the whole channel. */
export const ABOUT_IMAGE: readonly (number | null | undefined)[] = [400, 422];

/** What image services have said about the requests of a plan that gave no image. */
export interface DiagnosticsView {
  plan_id: string;
  job_id: string;
  request_id: string;
  plan_label: string;
  plan_state: ImagePlanState;
  diagnostic_status: 'recorded' | 'none';
  diagnostic_note: string;
  diagnostics: DiagnosticsEntry[];
}

export interface DiagnosticsEntry
  extends Pick<DiagnosticsView, 'plan_id' | 'job_id' | 'request_id' | 'plan_label'> {
  slot_id: string;
  slot_label: string;
  slot_kind: string;
  state: ImageSlotState;
  error: string;
  diagnostic_status: 'recorded' | 'not_recorded';
  diagnostic_note?: string;
  provider_diagnostic: Partial<ProviderDiagnostic>;
  exportable: boolean;
}
