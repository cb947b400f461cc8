import type { SourcingStatus } from '../../contract/sourcing/offers.ts';
import type { Notice } from './in-page.ts';

/** What the seller has to know of the collection while they look at the window. Null when there is nothing. */
export function noticeOf(status: SourcingStatus): Notice | null {
  const { batch_paused, batch_remaining, is_collecting, awaiting_record_id } = status;
  const rest = batch_remaining > 0 ? `还有 ${batch_remaining} 款商品没有采集。` : '';
  if (batch_paused) {
    // After the last offer, there is nothing to go on with.
    const next = rest ? `点“继续”。${rest}` : collectAgain(status);
    return { text: stepBefore(status) + next, isUrgent: true };
  }
  if (is_collecting) return { text: `正在读取商品，请先留在这个页面。${rest}`, isUrgent: false };
  if (awaiting_record_id) return { text: `商品已采集，请回到软件处理。${rest}`, isUrgent: true };
  return rest ? { text: `已停止采集。${rest}`, isUrgent: false } : null;
}

/** The window shows the page of the offer again after a login or a check, unless the seller has left it. */
function collectAgain({ url_kind, needs_verification, logged_in }: SourcingStatus): string {
  const isOnOffer = url_kind === 'detail' || needs_verification || !logged_in;
  return isOnOffer ? '点“采集这款商品”。' : '重新采集。';
}

function stepBefore({ needs_verification, logged_in }: SourcingStatus): string {
  if (needs_verification) return '请先完成验证，再';
  return logged_in ? '请' : '请先登录，再';
}
