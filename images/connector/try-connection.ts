import { once } from 'node:events';
import { request } from 'node:https';
import type { TLSSocket } from 'node:tls';
import type { ConnectionTest } from '../../contract/images/channels.ts';
import { refuse } from '../../platform/refusal.ts';

const LIMIT_MS = 15_000;

/** Opens an encrypted connection, as an image needs it, and closes it again. Nothing is sent, so nothing can cost money. */
export async function tlsProbe(url: string): Promise<ConnectionTest> {
  const signal = AbortSignal.timeout(LIMIT_MS);
  // Its headers would leave only with `end`. Through a proxy, the socket comes when it is already encrypted.
  const unsent = request(url).on('error', () => {});
  try {
    const [socket] = (await once(unsent, 'socket', { signal })) as [TLSSocket];
    if (!socket.authorized) await once(socket, 'secureConnect', { signal });
  } catch (cause) {
    const reason = signal.aborted
      ? '没有连上图片服务，请检查网络，再试一次'
      : 'HTTPS连接失败，请检查域名、网络或证书';
    throw Object.assign(refuse(reason), { cause });
  } finally {
    unsent.destroy();
  }
  return {
    reachable: true,
    network_reachable: true,
    authentication_verified: false,
    generation_verified: false,
    layer: 'https',
    notice: 'HTTPS连接可达；未验证密钥、模型权限或计费，不生成图片',
  };
}
