/*
 * Shows the progress text of a login check as an alert, with a way to cancel while it runs and a
 * count by login state afterwards. Binding counts as afterwards, even while busy.
 */
import { Alert } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';
import type { LoginCheck, LoginCheckState, StoreVerifyResult } from './login-check.ts';

interface Props extends LoginCheckState {
  cancel: LoginCheck['cancel'];
}

/** How far the login check is, or how it has ended. */
export function CheckNotice({ progress, busy, binding, results, lastRun, cancel }: Props) {
  if (!progress) return null;
  // Stores of this run that have no result yet drop out, because flatMap flattens the empty array
  // away.
  const checked = lastRun.flatMap(id => results[id] ?? []);
  const notice = { className: 'alert-line notice-below', showIcon: true, title: progress };
  if (!busy || binding) {
    const cancelled = checked.some(({ status }) => status === 'cancelled');
    const type = checked.every(isVerified) ? 'success' : cancelled ? 'info' : 'warning';
    return <Alert {...notice} type={type} description={sum(checked)} />;
  }

  const waiting = checked.find(({ status }) => status === 'waiting');
  return (
    <Alert
      {...notice}
      type={waiting ? 'warning' : 'info'}
      description={waiting?.note || '可以先去其他页面，不会中断。'}
      action={
        <ActionButton size="small" onClick={cancel}>
          取消本次核验
        </ActionButton>
      }
    />
  );
}

/** Such as "4 已登录 · 1 核验未通过". */
function sum(results: StoreVerifyResult[]): string {
  // Map.groupBy keeps its groups in the order in which they first appear, so sorting the verified
  // stores to the front puts their state first in the text.
  const passedFirst = results.toSorted((a, b) => Number(isVerified(b)) - Number(isVerified(a)));
  const states = Map.groupBy(passedFirst, ({ login_status }) => login_status);
  return [...states].map(([state, stores]) => `${stores.length} ${state}`).join(' · ');
}

function isVerified({ status }: StoreVerifyResult): boolean {
  return status === 'verified';
}
