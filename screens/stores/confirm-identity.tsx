import { type StoreRecord, storeCode, storeName } from '../../contract/stores.ts';
import { ActionModal } from '../kit/actions/index.ts';
import type { StoreVerifyResult } from './login-check.ts';

/** A check has found a shop in the store's browser. The seller looks at it before it is saved as the store's own. */
export function confirmStoreIdentity(
  store: StoreRecord,
  { actual_id, actual_name }: StoreVerifyResult,
  save: () => Promise<void>,
): void {
  ActionModal.confirm({
    title: '确认保存本地店铺身份',
    content: (
      <p className="question">
        {[
          `配置店铺：${storeName(store)}（${storeCode(store)}）`,
          `实际店铺：${actual_name}`,
          `平台店铺ID：${actual_id}`,
          '保存后，每次核验都会与这家店铺比对。',
        ].join('\n')}
      </p>
    ),
    okText: '确认保存此身份',
    cancelText: '暂不保存',
    focusable: { autoFocusButton: 'cancel' },
    onOk: save,
    afterClose: () => {
      // The button that opened the dialog is gone once the identity is saved.
      if (document.activeElement?.closest('main')) return;
      document.querySelector<HTMLElement>(`[data-row-key="${store.record_id}"] .row-actions button`)?.focus();
    },
  });
}
