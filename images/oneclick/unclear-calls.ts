import type { UnclearCalls } from '../../contract/images/oneclick-set.ts';
import type { Engine } from './engine.ts';
import { fail, IN_DOUBT } from './failure.ts';
import { isCheck, replace, settledNow, unclearAttempts } from './paid-calls.ts';
import type { Attempt, SetRecord } from './set-record.ts';

/** The question that settles all requests of a set whose result nobody knows. Null when there are none. */
export async function questionAbout(set: SetRecord, { ledger }: Engine): Promise<UnclearCalls | null> {
  const attempts = unclearAttempts(set);
  const last = attempts.at(-1);
  if (!last) return null;
  const calls = await Promise.all(
    attempts.map(async ({ id: attempt_id, label, settlement = 'not_executed' }) => {
      // Without the ledger, only the sum is missing. The set can still be looked at.
      const reserve_cny = await ledger.reserved(attempt_id).catch(() => 0);
      return { attempt_id, label, settlement, reserve_cny };
    }),
  );
  const reserve_cny = calls.reduce((sum, call) => sum + call.reserve_cny, 0);
  return { attempt_id: last.id, calls, reserve_cny, prompt: promptFor(set, attempts, reserve_cny) };
}

function promptFor(set: SetRecord, attempts: Attempt[], reserve: number): UnclearCalls['prompt'] {
  if (set.pending_local_edit)
    return {
      action: '处理修改',
      title: '放弃这次局部修改？',
      content: '这次修改结果未知，可能已经扣费。放弃后图片保持原样，可以再改一次。',
      okText: '放弃修改',
      cancelText: '暂不放弃',
    };
  const [only] = attempts;
  if (only && attempts.length === 1 && isCheck(only))
    return {
      action: '补跑卡住的质检',
      title: '补跑这次质检并继续？',
      content: `原请求结果不明，保留最多 ${reserve.toFixed(3)} 元费用预留；新质检另外预留同额费用，仍受本任务预算限制。已生成的图片不会重做。`,
      okText: '补跑并继续',
      cancelText: '暂不补跑',
    };
  const labels = attempts.map(({ label }) => label).join('、');
  return {
    action: '重发请求',
    title: `重发 ${attempts.length} 个结果未知的请求？`,
    content: `${labels}可能已经扣费，最多 ${reserve.toFixed(2)} 元。重发可能再扣一次，两次都计入费用上限。做好的图片不会重做。`,
    okText: '重发并继续',
    cancelText: '暂不重发',
  };
}

/**
 * The seller has agreed to the question that had these requests. What is answered after all is used; all others are sent once
 * more by the next run. A change of an image is dropped instead: the image stays as it was. Returns whether a run has to follow.
 */
export async function settleCalls(
  set: SetRecord,
  ids: unknown,
  { sets, production }: Engine,
): Promise<boolean> {
  const attempts = unclearAttempts(set);
  const shown = Array.isArray(ids) ? ids : [];
  if (attempts.length !== shown.length || !attempts.every(({ id }) => shown.includes(id)))
    throw fail(`${IN_DOUBT}。请核对新的情况`, 'UNKNOWN_OUTCOME');
  const { pending_local_edit: edit } = set;
  for (const attempt of attempts) {
    const { state } = await production.outcome(attempt.id);
    if (attempt.key === edit?.request_id) Object.assign(attempt, settledNow(attempt));
    else if (state === 'answered') Object.assign(attempt, { state: 'submitting', replaceable: true });
    else replace(set, attempt);
  }
  if (edit) set.pending_local_edit = undefined;
  Object.assign(set, { error: undefined, error_code: undefined });
  await sets.save(set);
  return !edit;
}
