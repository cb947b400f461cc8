import { messageOf } from '../../platform/failure.ts';
import type { UpdateClient } from '../../platform/update-client/index.ts';

export const PROXY_ERROR_PATTERN =
  /ERR_PROXY_CONNECTION_FAILED|ERR_PROXY_CONNECTION_REFUSED|ERR_TUNNEL_CONNECTION_FAILED|proxy(?:\s+server)?[^\n]{0,80}(?:connect|connection|refus|unreach|fail)|(?:connect|connection)[^\n]{0,80}proxy/i;

const LONGEST_DETAIL = 4000;

export function isProxyError(error: unknown): boolean {
  return PROXY_ERROR_PATTERN.test(errorDetail(error));
}

/** The technical reason, if there is one. The message may only say what the user can do. */
export function errorDetail(error: unknown): string {
  const { detail } = Object(error) as { detail?: unknown };
  return String(detail || messageOf(error)).slice(0, LONGEST_DETAIL);
}

/** The proxy isn't used again until the program is restarted. */
export function switchToDirect({ session }: UpdateClient): void {
  if (!session) throw new Error('更新网络会话不支持切换直连');
  session.useDirect();
}
