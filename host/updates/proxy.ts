import { PROXY_ERROR_TEXT } from '../../contract/recognized-messages.ts';
import { messageOf } from '../../platform/failure.ts';
import type { UpdateClient } from '../../platform/update-client/index.ts';

const PROXY_ERROR_PATTERN =
  /ERR_PROXY_CONNECTION_FAILED|ERR_PROXY_CONNECTION_REFUSED|ERR_TUNNEL_CONNECTION_FAILED|proxy(?:\s+server)?[^\n]{0,80}(?:connect|connection|refus|unreach|fail)|(?:connect|connection)[^\n]{0,80}proxy/i;

const LONGEST_DETAIL = 4000;

/**
 * Runs a step of the client. When the user's proxy can't be reached, it runs once more without the proxy, and `again` is
 * called before.
 */
export async function withoutProxyIfNeeded(
  client: UpdateClient,
  step: () => Promise<void>,
  again: () => void,
): Promise<void> {
  try {
    return await step();
  } catch (error) {
    if (!isProxyError(error)) throw error;
    client.log(`update-proxy-unreachable: ${errorDetail(error)}`);
  }
  again();
  try {
    switchToDirect(client);
    await step();
  } catch (cause) {
    client.log(`update-direct-failed: ${errorDetail(cause)}`);
    throw new Error(PROXY_ERROR_TEXT, { cause });
  }
}

function isProxyError(error: unknown): boolean {
  return PROXY_ERROR_PATTERN.test(errorDetail(error));
}

/** The technical reason, if there is one. The message may only say what the user can do. */
function errorDetail(error: unknown): string {
  const { detail } = Object(error) as { detail?: unknown };
  return String(detail || messageOf(error)).slice(0, LONGEST_DETAIL);
}

/** The proxy isn't used again until the program is restarted. */
function switchToDirect({ session }: UpdateClient): void {
  if (!session) throw new Error('更新网络会话不支持切换直连');
  session.useDirect();
}
