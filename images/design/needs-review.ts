import { Refusal } from '../../platform/refusal.ts';

/** A person has to look at what an image would be made from. */
export class NeedsReviewError extends Refusal {
  readonly analysis: { decision: 'needs_review'; reason: string; [detail: string]: unknown };

  constructor(message: string, reason: string, details: Record<string, unknown> = {}) {
    super(message, { code: 'needs_review' });
    this.analysis = { decision: 'needs_review', reason, ...details };
  }
}
