/*
 * Checks the selected tasks and answers with a result for each one and a summary. Duplicates are
 * looked up once for the whole selection, then checkTask joins them with the task's findings and
 * the approvals in the request. Errors block a task, warnings hold it until they are approved, and
 * a pending duplicate is reported apart from both. Results are stored by task key, from where
 * latestChecks reads them without checking again.
 */
import type { PrecheckResult, TaskApprovals, TaskSelection, ValidationReply } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import type { Kind } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { unapprovedDuplicates } from './duplicates.ts';
import { taskFindings } from './faults.ts';
import { selectedTasks } from './selection.ts';
import type { Task } from './task-records.ts';

/** The latest check of each task. */
const CHECKS: Kind<PrecheckResult> = { name: 'task_checks' };

export function checkTasks(request: TaskSelection & TaskApprovals, sidecar: Sidecar): ValidationReply {
  const { records } = sidecar;
  const tasks = selectedTasks(request, records);
  const { texts, duplicate_pending, duplicate_token } = unapprovedDuplicates(
    tasks,
    request.duplicate_approval,
    records,
  );
  const results = tasks.map(task => {
    const result = checkTask(task, texts.get(task.key), request, sidecar);
    records.write(CHECKS, task.key, result);
    return result;
  });

  // A pending duplicate leaves the result's own ok true, so it is tested here too. Of 3 tasks with
  // one such duplicate, 2 are validated and the reply's ok is false.
  const validated = results.filter(result => result.ok && !result.duplicate_pending);
  const unapproved = results.filter(({ requires_confirmation }) => requires_confirmation);
  // Duplicates are listed here too, though they don't set blocked. A task that only waits for
  // confirmation has no error text, so the reply can have ok false and an empty error.
  const errors = results
    .filter(result => result.error !== '')
    .map(({ product_label, error }) => `${product_label}：${error}`);
  const error = errors.join('；');
  return {
    duplicate_pending,
    duplicate_token,
    ok: validated.length === results.length,
    validated: validated.map(({ task_key }) => task_key),
    results,
    // Most warnings are the same in every store, and are listed once.
    warnings: [...new Set(unapproved.flatMap(({ warnings }) => warnings))],
    blocked: results.some(result => result.blocked),
    error,
    message: error,
  };
}

export function latestChecks(_: object, { records }: Sidecar): Record<string, PrecheckResult> {
  return Object.fromEntries(records.readAll(CHECKS).map(result => [result.task_key, result]));
}

function checkTask(
  task: Task,
  duplicate: string | undefined,
  approvals: TaskApprovals,
  sidecar: Sidecar,
): PrecheckResult {
  const { errors, duplicateCodes, lowPrices, fingerprint } = taskFindings(task, sidecar);
  const { approve_duplicates, approve_low_prices, approval_fingerprints } = approvals;
  // Once fingerprints are sent, a task that is missing from them counts as changed, and its
  // approvals don't apply.
  const unchanged = !approval_fingerprints || approval_fingerprints[task.key] === fingerprint;
  const approved =
    unchanged &&
    (duplicateCodes.length === 0 || approve_duplicates === true) &&
    (lowPrices.length === 0 || approve_low_prices === true);
  const warnings = [...duplicateCodes, ...lowPrices];
  const requires_confirmation = warnings.length > 0 && !approved;
  return {
    task_key: task.key,
    ok: errors.length === 0 && !requires_confirmation,
    error: [...errors, ...(duplicate ? [duplicate] : [])].join('；'),
    warnings,
    warnings_approved: warnings.length > 0 && approved,
    requires_confirmation,
    fingerprint,
    blocked: errors.length > 0,
    duplicate_pending: duplicate !== undefined,
    店铺后台名称: task.store.platform_name,
    store_label: task.store.code,
    product_label: task.product_code,
    checked_at: timestamp(sidecar),
    corrections: [],
  };
}
