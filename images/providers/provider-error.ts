import { Refusal } from '../../platform/refusal.ts';

/** Why an image service gave no image. */
export type ProviderCode =
  /** Nothing was sent by this call. So it is with all codes that begin with `BUILTIN_`. */
  | 'PROVIDER_NOT_SUBMITTED'
  /** The service was too busy. It charges nothing, and the same request can be sent again. */
  | 'PROVIDER_RATE_LIMITED'
  /** The service refuses the request. It charges nothing, and the request is never sent again. */
  | 'PROVIDER_REJECTED'
  /** The image is paid, but couldn't be fetched or stored. The same request again does that and costs nothing. */
  | 'PROVIDER_IMAGE_PENDING'
  /** The same, but the service itself gives no picture where the paid one should lie. Later it may lie there after all. */
  | 'PROVIDER_IMAGE_MISSING'
  /**
   * The request may have reached the service and may be charged, but there is no image. It is never sent again by itself.
   * The next one means the same; it tells that the request was sent by this very call.
   */
  | 'PROVIDER_OUTCOME_UNKNOWN'
  | 'PROVIDER_RESULT_UNKNOWN'
  /** No usable channel or no key, also of a seller's own channel. */
  | 'BUILTIN_CHANNEL_UNAVAILABLE'
  | 'BUILTIN_QUOTA_EXCEEDED'
  | 'BUILTIN_QUOTA_REQUIRED'
  | 'BUILTIN_QUOTA_REFUSED'
  | 'BUILTIN_ERROR';

/** What a service has said about a request that gave no image. It never contains the key of the request. */
export interface ServiceReply {
  provider_request_id?: string;
  provider_code?: string;
  provider_message?: string;
  content_type?: string;
  /** Only of an answer that isn't JSON. */
  response_text?: string;
}

interface Details {
  http_status?: number;
  reply?: ServiceReply;
  /** How often the service was too busy for this request. */
  rate_limit_count?: number;
  /** The service itself needs more time for the picture. Nothing speaks against ordering others meanwhile. */
  is_worked_on?: true;
  details?: { request_id: string; body_hash: string };
  cause?: unknown;
}

export class ProviderError extends Refusal {
  declare readonly code: ProviderCode;
  /** Nothing was sent to the service. */
  readonly failed_before_submit: boolean;
  readonly http_status?: number;
  readonly rate_limit_count?: number;
  readonly reply?: ServiceReply;
  readonly is_worked_on?: true;
  readonly details?: Details['details'];

  constructor(message: string, code: ProviderCode, { cause, ...details }: Details = {}) {
    super(message, { code });
    this.cause = cause;
    this.failed_before_submit = code === 'PROVIDER_NOT_SUBMITTED' || code.startsWith('BUILTIN_');
    Object.assign(this, details);
  }
}

/** The service has answered, but there will never be an image from its answer. */
export function unusable(message: string, cause?: unknown): ProviderError {
  return new ProviderError(message, 'PROVIDER_OUTCOME_UNKNOWN', { cause });
}
