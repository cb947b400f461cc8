import { notification } from 'antd';
import { ActionButton } from '../kit/actions/index.ts';

const KEY = 'collected-offer';

/** Says that an offer waits for the seller, until they go there. Returns a function that takes it back. */
export function showCollectedOffer(open: () => void): () => void {
  notification.info({
    key: KEY,
    duration: false,
    placement: 'bottomRight',
    title: '商品已采集，等你决定',
    description: '生成方案或跳过后，才会采集下一款。',
    actions: (
      <ActionButton uiRole="normal" size="small" onClick={open}>
        打开1688选品
      </ActionButton>
    ),
  });
  return () => notification.destroy(KEY);
}
