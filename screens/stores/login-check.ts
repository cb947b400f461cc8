import {
  type LoginReceipt,
  type LoginRequest,
  type LoginState,
  type StoreRecord,
  storeName,
} from '../../contract/stores.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { STEP_LIMIT } from '../kit/time-limit.ts';

/** What a check in this session found out about a store's login, or how far the check is. */
export type StoreVerifyResult = Pick<LoginReceipt, 'status' | 'login_status' | 'note'> &
  Partial<LoginReceipt>;

export interface LoginCheckState {
  /** By the store's record id. */
  results: Readonly<Record<string, StoreVerifyResult>>;
  /** Stores are checked, or an identity is saved. */
  busy: boolean;
  /** An identity is saved. */
  binding: boolean;
  /** The progress of the check, or how the last one has ended. */
  progress: string;
  /** The stores of the last check, by their record ids. */
  lastRun: readonly string[];
}

/** Checks the logins of stores, one after the other. */
export interface LoginCheck extends Followed<LoginCheckState> {
  /** Does nothing while another check runs. It never fails: the reason of a failure is in the store's result. */
  run(stores: readonly StoreRecord[]): Promise<void>;
  cancel(): void;
  /** Saves the shop that a check found as the store's own. */
  bind(store: StoreRecord): Promise<void>;
}

/** One check of one store. Its answers must have both ids. */
type Attempt = Pick<LoginReceipt, 'record_id' | 'attempt_id'>;

interface Run {
  ids: string[];
  attempt?: Attempt;
  cancelled: boolean;
  /** Rejected when the seller cancels, so that nothing waits any longer. */
  end: PromiseWithResolvers<never>;
}

const CHECK_EVERY_MS = 2000;

/** A check can be repeated at any time, and then shows whether an identity was saved. */
const LIMIT = { ...STEP_LIMIT, unanswered: '软件没有回应，请重新核验' };

const UNDER_WAY: LoginState[] = ['checking', 'waiting'];

const QUEUED: StoreVerifyResult = { status: 'queued', login_status: '等待核验', note: '' };
const CONNECTING: StoreVerifyResult = { status: 'checking', login_status: '正在连接并核验', note: '' };
const CANCELLED: StoreVerifyResult = {
  status: 'cancelled',
  login_status: '已取消',
  note: '本次核验已取消；浏览器保持打开',
};

export function createLoginCheck(): LoginCheck {
  const { state, subscribe, change } = followedState<LoginCheckState>({
    results: {},
    busy: false,
    binding: false,
    progress: '',
    lastRun: [],
  });
  let current: Run | null = null;

  function changeResults(ids: string[], result: StoreVerifyResult): void {
    const changed = Object.fromEntries(ids.map(id => [id, result]));
    change({ results: { ...state().results, ...changed } });
  }

  async function run(stores: readonly StoreRecord[]): Promise<void> {
    if (state().busy || stores.length === 0) return;
    const ids = stores.map(store => store.record_id);
    const run: Run = { ids, cancelled: false, end: Promise.withResolvers() };
    current = run;
    change({ busy: true, lastRun: ids });
    changeResults(ids, QUEUED);
    for (const [index, store] of stores.entries()) {
      change({ progress: `正在处理 ${index + 1}/${stores.length}：${storeName(store)}` });
      await checkStore(store.record_id, run);
      if (run.cancelled) break;
    }
    current = null;
    const progress = run.cancelled
      ? '已取消；可选择店铺重新核验'
      : `核验完成 ${stores.length}/${stores.length}`;
    change({ busy: false, progress });
  }

  async function checkStore(record_id: string, run: Run): Promise<void> {
    const attempt = { record_id, attempt_id: crypto.randomUUID() };
    run.attempt = attempt;
    changeResults([record_id], { ...CONNECTING, ...attempt });
    try {
      for (let action: 'start' | 'check' = 'start'; ; action = 'check') {
        const answer = send({ ...attempt, action });
        const receipt = await Promise.race([run.end.promise, answer]);
        if (run.cancelled) return;
        demandAnswerTo(attempt, receipt, '核验回执身份不一致，请重试');
        changeResults([record_id], receipt);
        if (!UNDER_WAY.includes(receipt.status)) return;
        await pause(run);
      }
    } catch (failure) {
      if (run.cancelled) return;
      const note = userErrorText(failure);
      changeResults([record_id], { status: 'failed', login_status: '核验失败', note, ...attempt });
    }
  }

  function cancel(): void {
    if (!current || current.cancelled) return;
    const { ids, attempt } = current;
    current.cancelled = true;
    current.end.reject();
    if (attempt) send({ ...attempt, action: 'cancel' }).catch(() => {});
    const open = ids.filter(id => ['queued', ...UNDER_WAY].includes(state().results[id]?.status ?? 'queued'));
    changeResults(open, CANCELLED);
    change({ progress: '正在取消核验' });
  }

  async function bind({ record_id }: StoreRecord): Promise<void> {
    const result = state().results[record_id];
    if (state().busy || !result?.actual_id || !result.attempt_id) return;
    const attempt = { record_id, attempt_id: result.attempt_id };
    const shop = { platform_id: result.actual_id, platform_name: result.actual_name ?? '' };
    change({ busy: true, binding: true });
    try {
      const receipt = await send({ ...attempt, action: 'bind', ...shop, confirmed: true });
      demandAnswerTo(attempt, receipt, '身份保存回执不匹配');
      changeResults([record_id], receipt);
      change({ progress: '店铺身份已保存' });
    } catch (failure) {
      const note = userErrorText(failure);
      changeResults([record_id], { ...result, status: 'failed', login_status: '身份保存未完成', note });
      throw failure;
    } finally {
      change({ busy: false, binding: false });
    }
  }

  return { state, subscribe, run, cancel, bind };
}

function send(request: LoginRequest): Promise<LoginReceipt> {
  return invokeInBackground('stores.login_verify', request, LIMIT);
}

/**
 * Refuses an answer that belongs to another attempt. An answer without an id may report a failure. Then its own reason
 * is shown.
 */
function demandAnswerTo(attempt: Attempt, receipt: LoginReceipt, fault: string): void {
  const { record_id, attempt_id, status, note } = receipt;
  if (record_id === attempt.record_id && attempt_id === attempt.attempt_id) return;
  const refusal = !record_id && !attempt_id && status === 'failed' && note;
  throw new Error(refusal || fault);
}

async function pause({ end }: Run): Promise<void> {
  const over = Promise.withResolvers<void>();
  const timer = setTimeout(over.resolve, CHECK_EVERY_MS);
  try {
    await Promise.race([end.promise, over.promise]);
  } finally {
    clearTimeout(timer);
  }
}
