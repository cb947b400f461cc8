import type { SourcingStatus } from '../../contract/offers.ts';
import type { Notice } from './in-page.ts';

/** What the seller has to know of the collection while they look at the window. Null when there is nothing. */
export function noticeOf(status: SourcingStatus): Notice | null {
  const { batch_remaining: remaining, batch_paused, awaiting_record_id, is_collecting } = status;
  const rest = remaining > 0 ? `还有 ${remaining} 个商品。` : '';
  if (batch_paused) {
    const first = status.needs_verification ? '请先完成验证' : '请先登录';
    return {
      text: `${status.logged_in && !status.needs_verification ? '请' : `${first}，再`}点“继续”。${rest}`,
      isUrgent: true,
    };
  }
  if (is_collecting) return { text: `正在读取商品，请不要离开这个页面。${rest}`, isUrgent: false };
  if (awaiting_record_id) return { text: `商品已采集，请回到软件处理。${rest}`, isUrgent: true };
  return rest ? { text: rest, isUrgent: false } : null;
}
