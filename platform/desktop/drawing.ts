/*
 * Runs a drawing script in a hidden page and returns its PNG with whatever else the script
 * measured. The page first gets its size and a block on requests, then the argument in pieces, and
 * only then the script. What comes back is checked for format and size before the caller gets it.
 * Failures found on the way are thrown as DrawingError, and the page is closed in each case.
 */
import { waitAtMost } from '../wait.ts';
import type { FirstWindow } from './first-window.ts';
import type { Drawing, Drawn } from './index.ts';
import { answerRequests } from './network-requests.ts';
import type { Session } from './pipe.ts';

const TIME_LIMIT_MS = 15_000;
/** Of an argument, in characters. */
const PART = 1_000_000;

const PNG_ADDRESS = 'data:image/png;base64,';
/** Where a PNG file has its width and its height. */
const PNG_SIZE = { width: 16, height: 20 };

/** A page can't draw. `details` are those of the error that its function has thrown. */
export class DrawingError extends Error {
  readonly details: Record<string, unknown> | undefined;

  constructor(message: string, details?: Record<string, unknown>) {
    super(message);
    this.details = details;
  }
}

/** Each drawing gets a new page, so that nothing of an earlier drawing is left in it. */
export async function draw(first: FirstWindow, drawing: Drawing): Promise<Drawn> {
  const { session, close } = await first.pages.openHidden();
  try {
    // An undefined result can only mean that the time is up, because drawOn either returns an
    // object or throws.
    const drawn = await waitAtMost(drawing.timeoutMs ?? TIME_LIMIT_MS, drawOn(session, drawing));
    if (drawn === undefined) throw new DrawingError('图片绘制超时', { reason: 'timeout' });
    return drawn;
  } finally {
    // Nobody waits for the page to close, and a failure to close doesn't replace the result or the
    // error.
    close().catch(() => {});
  }
}

async function drawOn(session: Session, drawing: Drawing): Promise<Drawn> {
  const { width, height, script, argument } = drawing;
  // Both must be in place before the script runs. With a scale of 1, a page pixel is a picture
  // pixel, whatever the screen has.
  await Promise.all([
    answerRequests(session, () => false),
    session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    }),
  ]);
  await sendArgument(session, argument);
  // Errors are caught inside the page and returned as plain values, because their details would
  // otherwise be lost. A script that can't be parsed breaks the whole expression, and then only
  // exceptionDetails tells of it.
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: `(async () => {
      try {
        return { drawn: await (${script})(JSON.parse(argument.join(''))) };
      } catch (error) {
        return { failure: error instanceof Error ? error.message : String(error), details: error?.details };
      }
    })()`,
    awaitPromise: true,
    returnByValue: true,
  });
  const { drawn, failure = exceptionDetails?.exception?.description, details } = result.value ?? {};
  if (failure !== undefined) throw new DrawingError(`图片绘制失败：${failure}`, details);
  // A script that returns null ends up without a picture here, and readPicture reports that.
  const { picture, ...measures } = drawn ?? {};
  return { picture: readPicture(picture, drawing), measures };
}

/** Photos are large. In one piece, they would hold up everything else. */
async function sendArgument(session: Session, argument: unknown): Promise<void> {
  await session.send('Runtime.evaluate', { expression: 'globalThis.argument = []; 0' });
  const text = JSON.stringify(argument);
  // A text of 2,500,000 characters goes in three parts, from 0, 1,000,000 and 2,000,000. Each is
  // awaited, so they arrive in order.
  for (let start = 0; start < text.length; start += PART) {
    // Encoding the piece again makes it a string literal. A cut may fall inside an escape or a
    // surrogate pair, since the page joins the parts before it parses them.
    const part = JSON.stringify(text.slice(start, start + PART));
    await session.send('Runtime.evaluate', { expression: `argument.push(${part})` });
  }
}

function readPicture(address: unknown, { width, height }: Drawing): Buffer {
  if (typeof address !== 'string' || !address.startsWith(PNG_ADDRESS))
    throw new DrawingError('图片绘制失败：没有得到PNG图片');
  const picture = Buffer.from(address.slice(PNG_ADDRESS.length), 'base64');
  const size = [picture.readUInt32BE(PNG_SIZE.width), picture.readUInt32BE(PNG_SIZE.height)];
  if (size[0] !== width || size[1] !== height)
    throw new DrawingError(`图片绘制失败：尺寸应为 ${width}×${height}，得到 ${size.join('×')}`);
  return picture;
}
