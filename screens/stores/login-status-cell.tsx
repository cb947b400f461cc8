import { Tooltip } from 'antd';
import type { StoreRecord } from '../../contract/stores.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { ToneTag } from '../kit/tone-tag.tsx';
import type { StoreVerifyResult } from './login-check.ts';

/** Without a colour here, the check is still under way or was cancelled. */
const COLORS: Partial<Record<StoreVerifyResult['status'], string>> = {
  verified: 'green',
  waiting: 'orange',
  identity_unbound: 'orange',
  failed: 'red',
  mismatch: 'red',
};

const UNKNOWN = '—';

interface Props {
  store: StoreRecord;
  /** The result of a check in this session. */
  result: StoreVerifyResult | undefined;
}

/** What is known about a store's login. It is always one line, so that no row moves while the stores are checked. */
export function LoginStatusCell({ store, result }: Props) {
  // A later run may have found that nobody is logged in any more.
  const outdated = (store.last_checked ?? 0) > (result?.checked_at ?? Number.POSITIVE_INFINITY);
  if (!result || outdated)
    return (
      <div className="store-login">
        <StatusTag status={store.login_status || '未检测'} />
        <small>{store.last_checked ? '（上次检测）' : store.binding_note || '上架前请核验登录'}</small>
      </div>
    );

  const { status, login_status, note } = result;
  return (
    <Tooltip title={note && <Facts result={result} />}>
      <div className="store-login">
        <ToneTag color={COLORS[status] ?? 'blue'}>{login_status}</ToneTag>
        <small>{note}</small>
      </div>
    </Tooltip>
  );
}

function Facts({ result }: { result: StoreVerifyResult }) {
  const { note, expected_id, actual_id, actual_name, checked_at } = result;
  return (
    <>
      <div>{note}</div>
      {(expected_id || actual_id) && (
        <div>
          预期ID：{expected_id || UNKNOWN} · 实际ID：{actual_id || UNKNOWN}
          {actual_name && `（${actual_name}）`}
        </div>
      )}
      {checked_at && <div>核验时间 {timeOfDay(checked_at)}</div>}
    </>
  );
}

function timeOfDay(seconds: number): string {
  return new Date(seconds * 1000).toLocaleTimeString('zh-CN', { hour12: false });
}
