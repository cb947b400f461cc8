import { Refusal } from '../../platform/refusal.ts';

/**
 * Why an image service gave no image. With `PROVIDER_OUTCOME_UNKNOWN` and `PROVIDER_RESULT_UNKNOWN`, the request may have
 * reached it and may be charged: it is never sent again by itself.
 */
export type ProviderCode =
  | 'PROVIDER_NOT_SUBMITTED'
  | 'PROVIDER_OUTCOME_UNKNOWN'
  | 'PROVIDER_RESULT_UNKNOWN'
  | 'PROVIDER_RATE_LIMITED'
  | 'PROVIDER_REJECTED'
  | 'BUILTIN_CHANNEL_UNAVAILABLE'
  | 'BUILTIN_QUOTA_EXCEEDED'
  | 'BUILTIN_QUOTA_REQUIRED'
  | 'BUILTIN_QUOTA_REFUSED'
  | 'BUILTIN_BOUND_PROFILE_MISSING'
  | 'BUILTIN_ERROR';

interface Details {
  http_status?: number;
  rate_limit_count?: number;
  /** Nothing was sent to the service. */
  failed_before_submit?: boolean;
  details?: { request_id: string; body_hash: string };
  cause?: unknown;
}

export class ProviderError extends Refusal {
  declare readonly code: ProviderCode;
  readonly http_status?: number;
  readonly rate_limit_count?: number;
  readonly failed_before_submit?: boolean;
  readonly details?: Details['details'];

  constructor(message: string, code: ProviderCode, { cause, ...details }: Details = {}) {
    super(message, { code });
    this.cause = cause;
    Object.assign(this, details);
  }
}
