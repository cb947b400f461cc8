import type { Served } from './index.ts';
import type { Session } from './pipe.ts';

/** An answer of the program's own, or whether the request may go its way. */
export type Reply = Served | boolean;
type ReplyTo = (url: URL) => Reply | Promise<Reply>;

/** A page has what the program hands it, and reaches the program over its bridge alone. */
const POLICY = [
  "default-src 'self'",
  // The control kit writes the styles of its controls into the page.
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  ...['frame-src', 'object-src', 'base-uri', 'form-action'].map(kind => `${kind} 'none'`),
].join('; ');

/** What the browser would offer the seller for choice, whatever the page's permissions say. */
const NOTHING_TO_CHOOSE = ['display-capture', 'usb', 'hid', 'serial'].map(kind => `${kind}=()`).join();

const current = new WeakMap<Session, ReplyTo>();

/** Puts the program between a page and the network. A later reply takes the place of the former. */
export async function answerRequests(session: Session, reply: ReplyTo): Promise<void> {
  const known = current.has(session);
  current.set(session, reply);
  if (known) return;
  session.on('Fetch.requestPaused', async ({ requestId, request }) => {
    const answer = await replyTo(session, request.url).catch(() => false);
    // The page may have gone meanwhile.
    await settle(session, requestId, answer).catch(() => {});
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

async function replyTo(session: Session, url: string): Promise<Reply> {
  return current.get(session)?.(new URL(url)) ?? false;
}

async function settle(session: Session, requestId: string, answer: Reply): Promise<void> {
  if (answer === true) return session.send('Fetch.continueRequest', { requestId });
  // A navigation that ends like this leaves the page as it is.
  if (answer === false) return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responseHeaders: [
      { name: 'Content-Type', value: answer.contentType },
      { name: 'Content-Security-Policy', value: answer.policy ?? POLICY },
      { name: 'Permissions-Policy', value: NOTHING_TO_CHOOSE },
      // An image file may be replaced under the same name.
      { name: 'Cache-Control', value: 'no-store' },
    ],
    body: Buffer.from(answer.body).toString('base64'),
  });
}
