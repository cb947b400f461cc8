import { randomInt, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Payload } from '../../../contract/commands/index.ts';
import { isRecord } from '../../../contract/payload.ts';
import { ARK } from '../../../contract/service-addresses.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { readIfPresent, readJson, replaceFile } from '../../../platform/files.ts';
import { logWriter } from '../../../platform/log-file.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImageTransport } from '../transport.ts';
import { isTestMode, notSent, SIMULATION_FOLDER, sentJson } from './simulation.ts';

/** Answers the requests for one-click main images with files, so that a person or a test can write the answers. */
export interface FileExchange {
  /** For texts. It waits for an answer. */
  request: ImageTransport;
  /** For images. Without an answer that is there already, it gives the test image. */
  imageRequest: ImageTransport;
  /** Each request is a file here. Its answer, {`request_id`, `body_sha256`, `payload`}, has the same name in `responseDir`. */
  requestDir: string;
  responseDir: string;
}

interface FileExchangeOptions {
  root: string;
  /** Without it, there is no simulator, and requests go to the real service. */
  enabled?: boolean;
  timeoutMs?: number;
  /** Gives the test image other colours each time: a listing can't have the same image twice. */
  distinct?: boolean;
}

export const oneclickFixtureFile = (root: string) =>
  join(root, SIMULATION_FOLDER, 'image-provider-test/oneclick.png');

/** Where the files of the exchange lie, whoever writes them. */
export function exchangeFolders(root: string): Pick<FileExchange, 'requestDir' | 'responseDir'> {
  const folder = join(root, SIMULATION_FOLDER, 'oneclick-provider-test');
  return { requestDir: join(folder, 'requests'), responseDir: join(folder, 'responses') };
}

const POLL_MS = 20;
const LARGEST_ANSWER = 64 * 1024 * 1024;
const IMAGE_MODELS: unknown[] = [ARK.imagesModel, ARK.imagesProModel];

export async function createOneclick({
  root,
  enabled = false,
  timeoutMs = 30_000,
  distinct = false,
}: FileExchangeOptions): Promise<FileExchange | undefined> {
  if (!enabled) return undefined;
  if (!(await isTestMode(root))) throw notSent('一键模拟服务需要marketing-test-mode.json');
  const image = await readIfPresent(oneclickFixtureFile(root));
  if (!image) throw notSent('一键模拟服务缺少测试图片fixture');
  const { requestDir, responseDir } = exchangeFolders(root);
  const log = logWriter(join(requestDir, '../requests.jsonl'));

  /** Writes a request file. Returns a function that reads its answer, if there is one. */
  async function post(
    body: Payload,
    count: number,
    content: object,
  ): Promise<() => Promise<Payload | undefined>> {
    const request_id = randomUUID();
    const body_sha256 = writtenDigest(body);
    const name = `${request_id}.json`;
    await replaceFile(join(requestDir, name), `${JSON.stringify({ request_id, body_sha256, ...content })}\n`);
    log(`${JSON.stringify({ at: new Date(), body_hash: body_sha256, model: body.model, count })}\n`);
    return async () => {
      const answer = await readJson(join(responseDir, name), { limit: LARGEST_ANSWER });
      if (answer === undefined) return undefined;
      const { payload, ...known } = isRecord(answer) ? answer : {};
      if (known.request_id !== request_id || known.body_sha256 !== body_sha256 || !isRecord(payload))
        throw notSent('一键模拟响应身份不匹配');
      return payload;
    };
  }

  return {
    requestDir,
    responseDir,
    async request(url, options) {
      requireAddress(url, ARK.address + ARK.chatPath);
      const body = await sentJson(options, '一键模拟文本只接受POST');
      if (!isRecord(body) || body.model !== ARK.chatModel || !Array.isArray(body.messages))
        throw notSent('一键模拟服务不认识这个文本请求');
      const answer = await post(body, 1, { feature: 'oneclick.text', messages: body.messages });
      const end = performance.now() + timeoutMs;
      while (performance.now() < end) {
        const payload = await answer();
        if (payload) return Response.json(payload);
        await pause(POLL_MS);
      }
      throw refuse('一键模拟文本响应超时');
    },
    async imageRequest(url, options) {
      requireAddress(url, ARK.address + ARK.imagesPath);
      const body = await sentJson(options);
      if (!isRecord(body) || !IMAGE_MODELS.includes(body.model))
        throw notSent('一键模拟服务不认识这个图片请求');
      if (body.model === ARK.imagesModel && body.response_format !== 'url')
        throw notSent('一键模拟服务不支持这种返回方式');
      const { model } = body;
      const count = [body.image ?? []].flat().length;
      const answer = await post(body, count, { feature: 'oneclick.image', model, count });
      const known = await answer();
      if (known) return Response.json(known);
      const made = distinct ? await recolored(image) : image;
      return Response.json({
        model,
        usage: { generated_images: 1, input_images: count },
        data: [{ b64_json: made.toString('base64') }],
      });
    },
  };
}

function requireAddress(url: string | URL, expected: string): void {
  if (URL.parse(String(url))?.href !== expected) throw notSent('一键模拟服务拒绝未知URL');
}

async function recolored(image: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp');
  const colors = { hue: randomInt(360), saturation: 0.6 + Math.random() / 2 };
  return sharp(image).modulate(colors).png({ compressionLevel: 1 }).toBuffer();
}
