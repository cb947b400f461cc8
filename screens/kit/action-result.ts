/*
 * Turns the loosely shaped result of an action into one status and a text for the seller. The
 * checks run from the strongest sign to the weakest and the first match wins, so their order is
 * part of the rule.
 */
import { stateLabel } from './labels.ts';

export type ActionStatus = 'success' | 'failed' | 'uncertain' | 'cancelled' | 'pending' | 'neutral';

export interface ActionResultClass {
  status: ActionStatus;
  text: string;
}

const UNCERTAIN = ['unknown', 'uncertain', 'needs_reconcile'];
const IN_PROGRESS = [
  'pending',
  'queued',
  'scheduled',
  'claimed',
  'submitting',
  'submitted',
  'received',
  'running',
  'working',
  'executing',
  'importing',
  'downloading',
  'uploading',
];
const FAILED = ['blocked', 'failed', 'error'];
const DONE = ['completed', 'success', 'finished', 'accepted'];

const FAILED_TEXT = '操作没有成功，请查看页面上的说明后重试';

/** How an action went, read from its result. */
export function classifyActionResult(result: unknown): ActionResultClass {
  // Null and undefined become an empty object, so they match no check and end as neutral.
  const value = (result ?? {}) as Record<string, unknown>;
  // An empty `state` gives way to `status`. When both are filled, `state` decides.
  const state = String(value.state || value.status || '');

  if (value.cancelled || value.canceled) return { status: 'cancelled', text: stateLabel('canceled') };
  if (value.error || value.ok === false || value.valid === false)
    return { status: 'failed', text: FAILED_TEXT };
  // Stands before the check for success: `{ state: 'unknown', ok: true }` must not be reported as
  // done.
  if (UNCERTAIN.includes(state)) return { status: 'uncertain', text: '结果未知，请核对后再决定是否重试' };
  // `phase` counts only when `state` and `status` are both empty. So `{ phase: 'downloading' }` is
  // pending, while a completed status isn't held back by a leftover phase.
  if (IN_PROGRESS.includes(state || String(value.phase ?? '')))
    return { status: 'pending', text: '已提交，处理中；请查看执行状态' };
  if (FAILED.includes(state)) return { status: 'failed', text: FAILED_TEXT };
  if (value.ok === true || value.exported === true || DONE.includes(state))
    return { status: 'success', text: stateLabel('completed') };
  return { status: 'neutral', text: '操作已结束' };
}
