import { waitAtMost } from '../wait.ts';
import type { FirstWindow } from './first-window.ts';
import type { Drawing } from './index.ts';
import { answerRequests } from './network-requests.ts';
import type { Session } from './pipe.ts';

const TIME_LIMIT_MS = 15_000;

const PNG_ADDRESS = 'data:image/png;base64,';
/** The number of bytes at the start of a PNG file that contain its width and height. */
const PNG_HEADER = 24;

/** Each drawing gets a new page, so that nothing of an earlier drawing is left in it. */
export async function draw(first: FirstWindow, drawing: Drawing): Promise<string> {
  const { session, close } = await first.pages.openHidden();
  try {
    const picture = await waitAtMost(drawing.timeoutMs ?? TIME_LIMIT_MS, drawOn(session, drawing));
    if (picture === undefined) throw new Error('图片绘制超时');
    return picture;
  } finally {
    close().catch(() => {});
  }
}

async function drawOn(session: Session, drawing: Drawing): Promise<string> {
  const { width, height, script, argument } = drawing;
  await Promise.all([
    answerRequests(session, () => false),
    session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    }),
  ]);
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: `(async () => {
      try {
        return { picture: await (${script})(${JSON.stringify(argument)}) };
      } catch (error) {
        return { failure: error instanceof Error ? error.message : String(error) };
      }
    })()`,
    awaitPromise: true,
    returnByValue: true,
  });
  const failure = exceptionDetails?.exception?.description ?? result.value.failure;
  if (failure !== undefined) throw new Error(`图片绘制失败：${failure}`);
  return checkPicture(result.value.picture, drawing);
}

function checkPicture(picture: unknown, { width, height }: Drawing): string {
  if (typeof picture !== 'string' || !picture.startsWith(PNG_ADDRESS)) {
    throw new Error('图片绘制失败：没有得到PNG图片');
  }
  const start = PNG_ADDRESS.length;
  const header = Buffer.from(picture.slice(start, start + (PNG_HEADER / 3) * 4), 'base64');
  const size = [header.readUInt32BE(16), header.readUInt32BE(20)];
  if (size[0] !== width || size[1] !== height) {
    throw new Error(`图片绘制失败：尺寸应为 ${width}×${height}，得到 ${size.join('×')}`);
  }
  return picture;
}
