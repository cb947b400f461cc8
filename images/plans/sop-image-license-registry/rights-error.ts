import type { Payload } from '../../../contract/commands/index.ts';
import { Refusal } from '../../../platform/refusal.ts';

/** The message is for the seller, the reason for programs. */
export class RightsError extends Refusal {
  readonly details: { reason: string; [detail: string]: unknown };

  constructor(message: string, reason: string, details: Payload = {}) {
    super(message, { code: 'image_rights_refused' });
    this.details = { reason, ...details };
  }
}
