import { requiredText } from '../contract/payload.ts';
import {
  type LoginReceipt,
  type LoginRequest,
  type LoginState,
  type PlatformIdentity,
  storeName,
} from '../contract/stores.ts';
import { now, unixSeconds } from './clock.ts';
import type { Kind } from './database.ts';
import { notFound, refuse, unknownCommand } from './refusal.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { findStore, type Store, saveStore } from './stores.ts';

export const loginCommands = {
  'stores.login_hint': loginHint,
  'stores.login_open': openLogin,
  'stores.login_verify': verifyLogin,
} satisfies Answers;

/** This sidecar never queues a check. Only the test script makes one fail. */
type Status = Exclude<LoginState, 'queued' | 'failed'>;

const RUNNING: Status[] = ['checking', 'waiting'];
/** The states of a check that found a shop. */
const FOUND: Status[] = ['verified', 'identity_unbound', 'mismatch'];

/** The latest login check of a store. */
interface Attempt {
  id: string;
  status: Status;
  /** The shop that the store's browser showed when the check ended. */
  found: PlatformIdentity | null;
  /** In Unix seconds. */
  checked_at: number;
}

const ATTEMPTS: Kind<Attempt> = { name: 'login_attempts' };

const TEXTS: Record<Status, { login_status: string; note: string }> = {
  checking: { login_status: '正在连接并核验', note: '' },
  waiting: { login_status: '等待登录', note: '请在店铺窗口中登录，登录后自动继续' },
  verified: { login_status: '已登录', note: '登录店铺与已保存的身份一致' },
  identity_unbound: { login_status: '身份待核实', note: '已登录，请确认并保存店铺身份' },
  mismatch: { login_status: '核验未通过', note: '登录的是其他店铺，请切换账号后重试' },
  cancelled: { login_status: '已取消', note: '本次核验已取消；浏览器保持打开' },
};

function loginHint() {
  return { hint: '模拟登录，核验时不会打开真实店铺' };
}

function openLogin(request: { record_id: string }, { records }: Sidecar) {
  const store = findStore(records, requiredText(request, 'record_id'));
  return { note: `模拟登录不会打开真实店铺，“${storeName(store)}”可以直接核验` };
}

function verifyLogin(request: LoginRequest, sidecar: Sidecar): LoginReceipt {
  const store = findStore(sidecar.records, requiredText(request, 'record_id'));
  const attemptId = requiredText(request, 'attempt_id');
  const attempt = sidecar.records.read(ATTEMPTS, store.record_id);
  if (request.action === 'start') {
    // After a mismatch the seller switches the account. Here there is no browser that could show it.
    if (attempt?.status === 'mismatch')
      saveStore(sidecar.records, { ...store, logged_in: store.platform_identity ?? null });
    return moveTo('checking', attemptId, store, sidecar);
  }

  if (attempt?.id !== attemptId) throw notFound();
  const ended = !RUNNING.includes(attempt.status);
  switch (request.action) {
    case 'check': {
      if (ended) return receipt(store, attempt);
      const waits = attempt.status === 'checking' && !store.logged_in;
      return moveTo(waits ? 'waiting' : outcome(store), attempt.id, store, sidecar);
    }
    case 'cancel':
      return ended ? receipt(store, attempt) : moveTo('cancelled', attempt.id, store, sidecar);
    case 'bind': {
      // The same request may come again, when its first answer was lost.
      if (attempt.status === 'verified' && request.platform_id === store.platform_identity?.platform_id)
        return receipt(store, attempt);
      const unchanged = request.platform_id === store.logged_in?.platform_id;
      if (attempt.status !== 'identity_unbound' || request.confirmed !== true || !unchanged)
        throw refuse('登录的店铺刚才变了，请重新核验', 'identity_changed');
      return moveTo('verified', attempt.id, { ...store, platform_identity: store.logged_in }, sidecar);
    }
    default:
      throw unknownCommand('stores.login_verify');
  }
}

function outcome(store: Store): Status {
  const shown = shownShop(store);
  // It isn't known which shop the seller would log in to.
  if (!shown) return 'waiting';
  if (!store.platform_identity) return 'identity_unbound';
  return store.platform_identity.platform_id === shown.platform_id ? 'verified' : 'mismatch';
}

/** When no shop was logged in, the seller is taken to have logged in to the right one during the check. */
function shownShop({ logged_in, platform_identity }: Store): PlatformIdentity | null {
  return logged_in ?? platform_identity ?? null;
}

/** Moves a check to its next state. When it has found a shop, this is saved with the store. */
function moveTo(status: Status, id: string, store: Store, sidecar: Sidecar): LoginReceipt {
  const checked_at = unixSeconds(now(sidecar));
  const found = FOUND.includes(status) ? shownShop(store) : null;
  const attempt = { id, status, found, checked_at };
  sidecar.records.write(ATTEMPTS, store.record_id, attempt);
  if (found)
    saveStore(sidecar.records, {
      ...store,
      logged_in: found,
      login_status: TEXTS[status].login_status,
      last_checked: checked_at,
    });
  return receipt(store, attempt);
}

function receipt(store: Store, { id, status, found, checked_at }: Attempt): LoginReceipt {
  return {
    record_id: store.record_id,
    attempt_id: id,
    status,
    ...TEXTS[status],
    actual_id: found?.platform_id ?? '',
    actual_name: found?.platform_name ?? '',
    expected_id: store.platform_identity?.platform_id ?? '',
    checked_at,
  };
}
