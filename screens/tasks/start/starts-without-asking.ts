/*
 * Lets a start go ahead unasked only when neither the reply as a whole nor a single result
 * objects; warnings pass only in a result that marks them as approved.
 */
import type { ValidationReply } from '../../../contract/tasks.ts';

/** Whether the checked tasks may start without asking the seller. */
export function validationAllowsStart(reply: ValidationReply, taskKeys: readonly string[]): boolean {
  const { ok, blocked, duplicate_pending, warnings, results } = reply;
  if (ok !== true || blocked || duplicate_pending || warnings?.length > 0 || !Array.isArray(results))
    return false;
  const passed = results.filter(
    result =>
      result.ok === true &&
      !result.blocked &&
      !result.duplicate_pending &&
      (!(result.warnings?.length > 0) || result.warnings_approved === true),
  );
  // The second condition catches a task that wasn't checked at all: with only `rec1:s1` in the
  // reply, `rec1:s2` stops the start.
  return (
    passed.length === results.length && taskKeys.every(key => passed.some(({ task_key }) => task_key === key))
  );
}
