/*
 * Judges the drafts behind the selected tasks for their stores and turns the outcome into a reply.
 * judgeTask collects errors, warnings and a fingerprint, and checkTask weighs these against the
 * approvals and the duplicates of the selection. checkTasks stores each result under its task key
 * before it sums them up, and latestChecks returns what was stored. A refusal while judging
 * becomes an error of that task, so the others are still checked.
 */
import type { PrecheckResult, TaskApprovals, TaskSelection, ValidationReply } from '../../contract/tasks.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { timestamp } from '../clock.ts';
import { findFaults } from '../drafts/check.ts';
import { findDraft } from '../drafts/records.ts';
import type { Kind, Records } from '../records.ts';
import { Refusal } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import type { Task } from './rows.ts';
import { duplicateText, selectedTasks, unapprovedDuplicates } from './selection.ts';

/** The latest check of each task. */
const CHECKS: Kind<PrecheckResult> = { name: 'task_checks' };

/**
 * What findFaults reports, with a digest that ties an approval to the form and store it was given
 * for.
 */
interface Judgement extends ReturnType<typeof findFaults> {
  /** Of everything that was judged. */
  fingerprint: string;
}

/** What stands in the way of a task. Its day may be over: a seller may publish later than planned. */
export function judgeTask({ draft_id, store_record_id }: Task, sidecar: Sidecar): Judgement {
  // The whole judgement is inside the try, so a Refusal from findFaults is turned into an error as
  // well. Other exceptions end the request.
  try {
    const draft = findDraft(sidecar.records, draft_id);
    return {
      ...findFaults(draft, sidecar, { store: store_record_id, ignorePastDate: true }),
      fingerprint: canonicalDigest({ form: draft.form, store: store_record_id }),
    };
  } catch (error) {
    // The draft was deleted after its tasks were made.
    if (!(error instanceof Refusal)) throw error;
    // No warnings are given, so there is nothing to approve: the error alone blocks the task.
    return { errors: [error.message], duplicateCodes: [], lowPrices: [], fingerprint: '' };
  }
}

export function checkTasks(request: TaskSelection & TaskApprovals, sidecar: Sidecar): ValidationReply {
  const { records } = sidecar;
  const tasks = selectedTasks(request, records);
  // The keys only serve the lookup below. The other fields go into the reply.
  const { keys, ...duplicates } = unapprovedDuplicates(tasks, request.duplicate_approval, records);
  const results = tasks.map(task => {
    const result = checkTask(task, keys.has(task.key), request, sidecar);
    records.write(CHECKS, task.key, result);
    return result;
  });

  const validated = results.filter(({ ok, duplicate_pending }) => ok && !duplicate_pending);
  // Only blocked tasks get a line of their own. Duplicates add one text for the whole selection,
  // so a task that is merely a duplicate isn't named here.
  const errors = results
    .filter(({ blocked }) => blocked)
    .map(({ product_label, error }) => `${product_label}：${error}`);
  const error = [...errors, ...(duplicates.error ? [duplicates.error] : [])].join('；');
  // The spread has to come first: it carries an error of its own, which the joined error below
  // must replace.
  return {
    ...duplicates,
    ok: validated.length === results.length,
    validated: validated.map(({ task_key }) => task_key),
    results,
    warnings: results
      .filter(({ requires_confirmation }) => requires_confirmation)
      .flatMap(({ warnings }) => warnings),
    blocked: errors.length > 0,
    error,
    message: error,
  };
}

export function latestChecks(_: object, { records }: { records: Records }): Record<string, PrecheckResult> {
  return Object.fromEntries(records.readAll(CHECKS).map(result => [result.task_key, result]));
}

function checkTask(
  task: Task,
  duplicate: boolean,
  approvals: TaskApprovals,
  sidecar: Sidecar,
): PrecheckResult {
  const { errors, duplicateCodes, lowPrices, fingerprint } = judgeTask(task, sidecar);
  const { approve_duplicates, approve_low_prices, approval_fingerprints } = approvals;
  // Approvals hold only for the content they were given for: after an edit of the form the digest
  // differs from the one sent, and the warnings need confirming again. A request without
  // fingerprints skips this comparison.
  const unchanged = !approval_fingerprints || approval_fingerprints[task.key] === fingerprint;
  // Each kind of warning needs its own approval. With one duplicate code and one low price,
  // approve_duplicates alone leaves this false.
  const approved =
    unchanged &&
    (duplicateCodes.length === 0 || approve_duplicates === true) &&
    (lowPrices.length === 0 || approve_low_prices === true);
  const warnings = [...duplicateCodes, ...lowPrices];
  const requires_confirmation = warnings.length > 0 && !approved;
  return {
    task_key: task.key,
    ok: errors.length === 0 && !requires_confirmation,
    error: [...errors, ...(duplicate ? [duplicateText(task)] : [])].join('；'),
    warnings,
    warnings_approved: warnings.length > 0 && approved,
    requires_confirmation,
    fingerprint,
    blocked: errors.length > 0,
    duplicate_pending: duplicate,
    店铺后台名称: task.store.platform_name,
    store_label: task.store.code,
    product_label: task.product_code,
    checked_at: timestamp(sidecar),
    corrections: [],
  };
}
