/*
 * Stands in for the image service with a transport that has the same form as the real one.
 * `create` first makes sure that the test mode is on and that the test image can be decoded, so a
 * bad set-up fails before any request. The transport then checks address, method, model and kind
 * of answer, logs the request, and returns the image in the size asked for. Decoded picture and
 * finished answers are kept for as long as the transport lives.
 */
import { join } from 'node:path';
import { isRecord } from '../../../contract/payload.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { readIfPresent } from '../../../platform/files.ts';
import type { ImageCodec, Picture } from '../../../platform/images.ts';
import { logWriter } from '../../../platform/log-file.ts';
import { capability } from '../sop-seedream-flash.ts';
import type { ImageTransport } from '../transport.ts';
import { fixtureFile, isTestMode, notSent, SIMULATION_FOLDER, sentJson } from './simulation.ts';

export { createOneclick, type FileExchange, oneclickFixtureFile } from './file-exchange.ts';
export { openResponder } from './oneclick-responder.ts';
export { fixtureFile, markerFile, SIMULATION_FOLDER, SIMULATION_MARKER } from './simulation.ts';

/**
 * Compared with the normalized `href` of a request, so an added query or fragment is enough for a
 * refusal.
 */
export const endpoint = `${capability.base_url}${capability.endpoint_path}`;

export const logFile = (root: string) => join(root, SIMULATION_FOLDER, 'image-provider-log/requests.jsonl');

interface SimulatorOptions {
  root: string;
  /** Without it, there is no simulator, and requests go to the real service. */
  enabled?: boolean;
  imageDecoder: Pick<ImageCodec, 'decode'>;
}

/** Answers image requests with the test image. Nothing leaves this computer. */
export async function create({
  root,
  enabled = false,
  imageDecoder,
}: SimulatorOptions): Promise<ImageTransport | undefined> {
  if (!enabled) return undefined;
  if (!(await isTestMode(root))) throw notSent('图片模拟服务需要marketing-test-mode.json');
  const image = await readIfPresent(fixtureFile(root));
  if (!image) throw notSent('图片模拟服务缺少测试图片fixture');
  const picture = await imageDecoder.decode(image).catch(() => {
    throw notSent('图片模拟服务的测试图片已损坏');
  });
  /** By the size that was asked for. */
  const answers = new Map<string, string>();
  const log = logWriter(logFile(root));

  return async (url, options) => {
    if (URL.parse(String(url))?.href !== endpoint) throw notSent('图片模拟服务只回答图片生成请求');
    const body = await sentJson(options);
    if (!isRecord(body) || body.model !== capability.model_id) throw notSent('图片模拟服务不认识这个模型');
    if (body.response_format !== 'url' || body.stream !== false)
      throw notSent('图片模拟服务不支持这种返回方式');
    // Stands after all checks, so only accepted requests are logged, with a digest in place of the
    // body.
    log(`${JSON.stringify({ at: new Date(), count: 1, body_hash: writtenDigest(body) })}\n`);
    const size = String(body.size);
    // Each size is scaled and encoded once. Two requests at the same time for a new size may both
    // do the work, and the later one overwrites the entry.
    const b64_json = answers.get(size) ?? (await inSize(picture, size)).toString('base64');
    answers.set(size, b64_json);
    return Response.json({ model: body.model, data: [{ b64_json }] });
  };
}

/** An image for a listing has to have the proportions that were asked for. */
function inSize(picture: Picture, size: string): Promise<Buffer> {
  // '2048x1024' gives 2048 and 1024. '2K' gives `NaN` and the default 0, and a missing size
  // arrives as the text 'undefined'. Both leave the picture in its own size.
  const [width = 0, height = 0] = size.split('x').map(Number);
  if (!width || !height) return picture.png();
  return picture.resize({ width, height }).then(resized => resized.png());
}
