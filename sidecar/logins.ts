import { requiredText } from '../contract/payload.ts';
import type { LoginReceipt, LoginRequest, LoginState, PlatformIdentity } from '../contract/stores.ts';
import { now, stepsSince, unixSeconds } from './clock.ts';
import type { Kind } from './records.ts';
import { notFound, Refusal, unknownCommand } from './refusal.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { findStore, keepStore, type Store } from './stores.ts';

export const loginCommands = {
  'stores.login_hint': loginHint,
  'stores.login_open': openLogin,
  'stores.login_verify': verifyLogin,
} satisfies Answers;

/** A check is never queued here, and fails only where a test wants it to. */
type Status = Exclude<LoginState, 'queued' | 'failed'>;

/** What every check goes through, and what it may find. */
const UNDER_WAY: Status[] = ['checking', 'waiting'];
const FINDINGS: Status[] = ['verified', 'identity_unbound', 'mismatch'];

/** The latest check of a store's login. */
interface Attempt {
  id: string;
  status: Status;
  /** The shop that the store's browser showed at the end. */
  found: PlatformIdentity | null;
  /** In milliseconds. */
  last_step: number;
  /** Unix seconds. */
  checked_at: number;
}

const ATTEMPTS: Kind<Attempt> = { name: 'login_attempts' };

const WORDING: Record<Status, { login_status: string; note: string }> = {
  checking: { login_status: '正在连接并核验', note: '正在连接店铺浏览器' },
  waiting: { login_status: '等待登录', note: '正在等待店铺浏览器完成登录' },
  verified: { login_status: '已登录', note: '登录店铺与已保存的身份一致' },
  identity_unbound: { login_status: '身份待核实', note: '已登录，请确认并保存店铺身份' },
  mismatch: { login_status: '核验未通过', note: '浏览器登录的是其他店铺，请切换账号后重试' },
  cancelled: { login_status: '已取消', note: '本次核验已取消；浏览器保持打开' },
};

function loginHint() {
  return { hint: '当前使用本地助手，登录核验为模拟结果，不会打开真实店铺' };
}

function openLogin(request: { record_id: string }, { records }: Sidecar) {
  const { name } = findStore(records, requiredText(request, 'record_id'));
  return { note: `本地助手不打开真实店铺，“${name}”可直接核验` };
}

function verifyLogin(request: LoginRequest, sidecar: Sidecar): LoginReceipt {
  const store = findStore(sidecar.records, requiredText(request, 'record_id'));
  const attemptId = requiredText(request, 'attempt_id');
  const attempt = sidecar.records.read(ATTEMPTS, store.record_id);
  if (request.action === 'start') {
    // A seller who has read that it is another shop has switched the account by now.
    if (attempt?.status === 'mismatch')
      keepStore(sidecar.records, { ...store, logged_in: store.platform_identity ?? null });
    return enter('checking', attemptId, store, sidecar);
  }

  if (attempt?.id !== attemptId) throw notFound();
  const underWay = UNDER_WAY.indexOf(attempt.status);
  switch (request.action) {
    case 'check': {
      if (underWay === -1) return receipt(store, attempt);
      const steps = Math.max(1, stepsSince(attempt.last_step, sidecar));
      return enter(UNDER_WAY[underWay + steps] ?? outcome(store), attempt.id, store, sidecar);
    }
    case 'cancel':
      return underWay === -1 ? receipt(store, attempt) : enter('cancelled', attempt.id, store, sidecar);
    case 'bind': {
      // The first answer may have got lost.
      if (attempt.status === 'verified' && request.platform_id === store.platform_identity?.platform_id)
        return receipt(store, attempt);
      const unchanged = request.platform_id === store.logged_in?.platform_id;
      if (attempt.status !== 'identity_unbound' || request.confirmed !== true || !unchanged)
        throw new Refusal('登录店铺已变化，请重新核验', 'identity_changed');
      return enter('verified', attempt.id, { ...store, platform_identity: store.logged_in }, sidecar);
    }
    default:
      throw unknownCommand('stores.login_verify');
  }
}

function outcome(store: Store): Status {
  const shown = shownShop(store);
  // Nobody can say which shop the seller would log in to.
  if (!shown) return 'waiting';
  if (!store.platform_identity) return 'identity_unbound';
  return store.platform_identity.platform_id === shown.platform_id ? 'verified' : 'mismatch';
}

/** Where nobody was logged in, the seller has done it while the check waited. */
function shownShop({ logged_in, platform_identity }: Store): PlatformIdentity | null {
  return logged_in ?? platform_identity ?? null;
}

/** Moves an attempt to its next state. What a finished check found out stays with the store. */
function enter(status: Status, id: string, store: Store, sidecar: Sidecar): LoginReceipt {
  const checked_at = unixSeconds(now(sidecar));
  const found = FINDINGS.includes(status) ? shownShop(store) : null;
  const attempt = { id, status, found, last_step: Date.now(), checked_at };
  sidecar.records.write(ATTEMPTS, store.record_id, attempt);
  if (found)
    keepStore(sidecar.records, {
      ...store,
      logged_in: found,
      login_status: WORDING[status].login_status,
      last_checked: checked_at,
    });
  return receipt(store, attempt);
}

function receipt(store: Store, { id, status, found, checked_at }: Attempt): LoginReceipt {
  return {
    record_id: store.record_id,
    attempt_id: id,
    status,
    ...WORDING[status],
    actual_id: found?.platform_id ?? '',
    actual_name: found?.platform_name ?? '',
    expected_id: store.platform_identity?.platform_id ?? '',
    checked_at,
  };
}
