import type { Served } from './index.ts';
import type { Session } from './pipe.ts';

/** The program's answer, or true to allow the request, or false to refuse it. */
export type Reply = Served | boolean;
type ReplyTo = (url: URL) => Reply | Promise<Reply>;

/** The page can load only files of the program. It reaches the host only by the bridge. */
const POLICY = [
  "default-src 'self'",
  // antd adds the styles of its controls to the page.
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  ...['frame-src', 'object-src', 'base-uri', 'form-action'].map(kind => `${kind} 'none'`),
].join('; ');

/** For these, the browser would show the seller a dialog, even when the page has no permission. */
const NO_DEVICE_DIALOGS = ['display-capture', 'usb', 'hid', 'serial'].map(kind => `${kind}=()`).join();

const current = new WeakMap<Session, ReplyTo>();

/** Lets the program answer all requests of a page. A later call replaces the function of the earlier one. */
export async function answerRequests(session: Session, reply: ReplyTo): Promise<void> {
  const known = current.has(session);
  current.set(session, reply);
  if (known) return;
  session.on('Fetch.requestPaused', async ({ requestId, request }) => {
    const answer = await replyTo(session, request.url).catch(() => false);
    // It fails when the page was closed meanwhile.
    await respond(session, requestId, answer).catch(() => {});
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

async function replyTo(session: Session, url: string): Promise<Reply> {
  return current.get(session)?.(new URL(url)) ?? false;
}

async function respond(session: Session, requestId: string, answer: Reply): Promise<void> {
  if (answer === true) return session.send('Fetch.continueRequest', { requestId });
  // After a refused navigation, the page stays as it is.
  if (answer === false) return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responseHeaders: [
      { name: 'Content-Type', value: answer.contentType },
      { name: 'Content-Security-Policy', value: answer.policy ?? POLICY },
      { name: 'Permissions-Policy', value: NO_DEVICE_DIALOGS },
      // An image file may be replaced by another one with the same name.
      { name: 'Cache-Control', value: 'no-store' },
    ],
    body: Buffer.from(answer.body).toString('base64'),
  });
}
