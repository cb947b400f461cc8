/*
 * Builds usage log entries from a plan and one of its images. The log is opened once, and the
 * returned function appends to it.
 */
import { type UsageEvent, usageLog } from '../providers/usage-log.ts';
import type { DiagnosedPlan, DiagnosedSlot } from './provider-diagnostic.ts';

/** Returns a function that logs the paid requests for planned images. It never fails. */
export function openUsageEvents(state: string) {
  const append = usageLog(state);
  return function appendUsageEvent(
    plan: DiagnosedPlan & { request_id?: string },
    slot: DiagnosedSlot,
    status: UsageEvent['status'],
    event: UsageEvent['event'],
    error_code?: string,
  ): void {
    // Null for an image without an attempt. Otherwise it also serves as `request_id` when the plan
    // has none.
    const attempt_id = slot.attempt?.id ?? null;
    append({
      event,
      request_id: plan.request_id || attempt_id || '',
      feature: 'connector.image',
      link_id: null,
      plan_id: plan.id,
      slot_id: slot.id,
      attempt_id,
      model: plan.profile.model,
      status,
      error_code,
    });
  };
}
