import { LOGIN_NEEDED, READING_WINDOW_CLOSED } from '../../contract/recognized-messages.ts';

/** What the seller can do while the page of a product is read. `button` begins the read. */
export function helpWhileReading(button: string): string {
  return `要求登录时，请在商品窗口登录，再点“${button}”。关闭那个窗口就停止读取。`;
}

export interface UnreadNews {
  type: 'warning' | 'info' | 'error';
  /** Without a full stop. */
  title: string;
  description?: string;
}

/** What the seller is told when the page has brought nothing. */
export function unreadNews(reason: string, button: string): UnreadNews {
  if (reason.includes(LOGIN_NEEDED)) return { type: 'warning', title: `${LOGIN_NEEDED}，再点“${button}”` };
  // That was the seller's own wish.
  if (reason.includes(READING_WINDOW_CLOSED))
    return { type: 'info', title: READING_WINDOW_CLOSED, description: `要继续，请再点“${button}”。` };
  return { type: 'error', title: reason.replace(/。$/, '') };
}
