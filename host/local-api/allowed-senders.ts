import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { refuse } from '../../platform/refusal.ts';
import type { Answering } from './answer.ts';

/** Browsers add these to every request of a web page. Web pages must not use this server. */
const BROWSER_HEADERS = ['origin', 'sec-fetch-site'];

export function checkSender({ token, authorized }: Answering, { headers, socket }: IncomingMessage): void {
  const fromPage = BROWSER_HEADERS.some(name => name in headers);
  if (fromPage || headers.host !== `127.0.0.1:${socket.localPort}`) throw refuse('仅接受本机程序的请求', 403);

  const sent = Buffer.from(headers.authorization ?? '');
  const expected = Buffer.from(`Bearer ${token}`);
  if (sent.length !== expected.length || !timingSafeEqual(sent, expected))
    throw refuse('访问令牌无效，请重新读取本机接口的连接信息', 401);

  if (!authorized()) throw refuse('软件正在准备安装更新，请稍候', 403);
}
