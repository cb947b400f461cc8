/*
 * Closes the newest replacement record by the state its plan has ended in, and leaves the earlier
 * records as they are.
 */
import type { ConnectorPlan, StoredReplacement } from './plan-fields.ts';

/** The last replacement, as it is when nobody works on the plan any more. */
export function endedReplacement({
  state,
  error = '',
  slots,
  local_replacements = [],
}: ConnectorPlan): Pick<ConnectorPlan, 'local_replacements'> {
  const last = local_replacements.at(-1);
  const slot = slots.find(({ id }) => id === last?.slot_id);
  // An empty result means no change: there is no record, it is completed already, or the slot now
  // holds another image than the replacement brought.
  if (!last || last.status === 'completed' || slot?.asset?.sha256 !== last.new_sha256) return {};
  // The earlier error is left out, so a completed record doesn't carry it along.
  const { error: _earlier, ...record } = last;
  const hasFailed = slots.some(({ review }) => review?.passed === false);
  const completed_at = new Date().toISOString();
  const ended: StoredReplacement =
    state === 'ready'
      ? { ...record, status: 'completed', completed_at }
      : hasFailed
        ? { ...record, status: 'manual_review', completed_at }
        : { ...record, status: 'error', error };
  return { local_replacements: [...local_replacements.slice(0, -1), ended] };
}
