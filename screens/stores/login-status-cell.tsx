import type { StoreRecord } from '../../contract/stores.ts';
import { ToneTag } from '../kit/tone-tag.tsx';
import { StatusTag } from '../kit/tones.tsx';
import type { StoreVerifyResult } from './login-check.ts';

const COLORS: Partial<Record<StoreVerifyResult['status'], string>> = {
  verified: 'green',
  failed: 'red',
  mismatch: 'red',
};

const UNKNOWN = '—';

interface Props {
  store: StoreRecord;
  /** The result of a check in this session. */
  result: StoreVerifyResult | undefined;
}

/** What is known about a store's login. */
export function LoginStatusCell({ store, result }: Props) {
  // A later run may have found that nobody is logged in any more.
  const outdated = (store.last_checked ?? 0) > (result?.checked_at ?? Number.POSITIVE_INFINITY);
  if (!result || outdated)
    return (
      <>
        <StatusTag status={store.login_status || '未检测'} />
        {store.last_checked && <small>（上次检测）</small>}
      </>
    );

  const { status, login_status, note, expected_id, actual_id, actual_name, checked_at } = result;
  return (
    <div className="store-login">
      <div>
        <ToneTag color={COLORS[status] ?? 'blue'}>{login_status}</ToneTag>
        {checked_at && <small>核验时间 {timeOfDay(checked_at)}</small>}
      </div>
      {note && <small>{note}</small>}
      {(expected_id || actual_id) && (
        <small>
          预期ID：{expected_id || UNKNOWN} · 实际ID：{actual_id || UNKNOWN}
          {actual_name && `（${actual_name}）`}
        </small>
      )}
    </div>
  );
}

function timeOfDay(seconds: number): string {
  return new Date(seconds * 1000).toLocaleTimeString('zh-CN', { hour12: false });
}
