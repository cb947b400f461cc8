/*
 * Shows how many stores are selected and offers to check them, to repeat the check for those that
 * didn't pass, or to change the selection. It keeps no state: selection and results come in as
 * props, and choices go back through run and select. While a check is busy, the buttons are
 * disabled, and that reason goes before an unsuitable selection.
 */
import { EllipsisOutlined } from '@ant-design/icons';
import type { StoreRecord } from '../../contract/stores.ts';
import { ActionButton, MenuButton } from '../kit/actions/index.ts';
import type { LoginCheck, LoginCheckState } from './login-check.ts';

/** The reason for which most buttons of the page are disabled. */
export const BUSY = '正在核验店铺，请等待结束或先取消';

interface Props extends Pick<LoginCheckState, 'results' | 'busy'> {
  run: LoginCheck['run'];
  listed: StoreRecord[];
  selected: StoreRecord[];
  select(stores: StoreRecord[]): void;
}

/** Checks the logins of the selected stores. */
export function CheckControls({ results, busy, run, listed, selected, select }: Props) {
  // Stores without a result are left out, as they haven't failed. Of three selected stores, one
  // verified, one cancelled and one unchecked, just the cancelled one is run again.
  const unverified = selected.filter(({ record_id }) => {
    const result = results[record_id];
    return result && result.status !== 'verified';
  });
  return (
    <div className="controls-end">
      <span className="stores-count">已选 {selected.length} 家店铺</span>
      {Object.keys(results).length > 0 && (
        <ActionButton
          disabled={busy || unverified.length === 0}
          disabledReason={busy ? BUSY : '所选店铺中没有未通过的'}
          onClick={() => void run(unverified)}
        >
          重试所选未通过店铺
        </ActionButton>
      )}
      <ActionButton
        uiRole="primary"
        disabled={busy || selected.length === 0}
        disabledReason={busy ? BUSY : '请先勾选要核验的店铺'}
        onClick={() => void run(selected)}
      >
        核验登录
      </ActionButton>
      <MenuButton
        icon={<EllipsisOutlined />}
        aria-label="更多操作"
        disabled={busy}
        disabledReason={BUSY}
        menu={{
          items: [
            { key: 'all', label: `全选当前列表（${listed.length}家）`, disabled: listed.length === 0 },
            { key: 'none', label: '取消选择', disabled: selected.length === 0 },
          ],
          onClick: ({ key }) => select(key === 'all' ? listed : []),
        }}
      />
    </div>
  );
}
