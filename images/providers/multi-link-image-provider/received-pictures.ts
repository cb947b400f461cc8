import { join } from 'node:path';
import type { ImageSize } from '../../../contract/images/sizes.ts';
import { asList, isFilled, isRecord } from '../../../contract/payload.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { readIfPresent, removeUnfinished, replaceFile } from '../../../platform/files.ts';
import { type ImageCodec, ImageError } from '../../../platform/images.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import type { ImageChannels } from '../../channels/index.ts';
import { LARGEST, readBody } from '../largest-answers.ts';
import { ProviderError, unusable } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';
import type { GenerationResult } from './order-types.ts';
import { pictureAddress } from './picture-address.ts';
import { type RequestRecord, requestFile } from './request-records.ts';

export type StoredPicture = Pick<GenerationResult, 'path' | 'sha256' | 'width' | 'height'>;

export interface Pictures {
  /** The picture of a request. Undefined when there is none, or only a broken one. */
  stored(requestId: string): Promise<StoredPicture | undefined>;
  /**
   * Takes the picture out of an answer, or fetches it, and stores it. Fails with `PROVIDER_OUTCOME_UNKNOWN` when the answer
   * will never give a usable picture, and with another error when the next try may work. What `check` refuses isn't stored.
   */
  receive(record: RequestRecord, check?: (picture: ImageSize) => void): Promise<StoredPicture>;
}

interface PictureOptions {
  state: string;
  channels: ImageChannels;
  imageDecoder: ImageCodec;
  request: ImageTransport;
}

const TIME_LIMIT_MS = 60_000;
/** The service has no picture there. It keeps each only for a day, but a new one isn't always there at once. */
const ABSENT = [403, 404, 410];

export function openPictures({ state, channels, imageDecoder, request }: PictureOptions): Pictures {
  const folder = join(state, 'image-connector/assets');
  const fileOf = (requestId: string) => requestFile(folder, requestId, '.png');

  async function measure(path: string, bytes: Buffer): Promise<StoredPicture> {
    const { width, height } = await imageDecoder.decode(bytes);
    return { path, sha256: bytesDigest(bytes), width, height };
  }

  async function fetchPicture(address: URL): Promise<Buffer> {
    try {
      const signal = AbortSignal.timeout(TIME_LIMIT_MS);
      const response = await request(address, { method: 'GET', redirect: 'error', signal });
      if (response.ok) return await readBody(response, LARGEST.picture);
      if (ABSENT.includes(response.status)) throw refuse('图片下载失败，图片服务没有这张图片');
      throw new Error(`HTTP ${response.status}`);
    } catch (cause) {
      if (cause instanceof Refusal) throw missing(cause.message, cause);
      throw Object.assign(refuse('图片下载失败，请稍后再试'), { cause });
    }
  }

  return {
    async stored(requestId) {
      const path = fileOf(requestId);
      const bytes = await readIfPresent(path);
      if (bytes) return measure(path, bytes).catch(ignoreBroken);
      await removeUnfinished(path);
    },
    async receive(record, check) {
      const answered = answeredPicture(record);
      if (!answered) throw unusable('图片服务没有返回图片');
      // An answer stays as it is. What is fetched can be another thing the next time.
      const failure = 'data' in answered ? unusable : missing;
      const bytes =
        'data' in answered
          ? Buffer.from(answered.data, 'base64')
          : await fetchPicture(await pictureAddress(answered.url, record, channels));
      if (bytes.length === 0 || bytes.length > LARGEST.picture) throw failure('图片响应大小无效');
      const path = fileOf(record.request_id);
      const picture = await measure(path, bytes).catch(cause => {
        throw cause instanceof ImageError ? failure('图片响应无法解码', cause) : cause;
      });
      check?.(picture);
      await replaceFile(path, bytes);
      return picture;
    },
  };
}

function missing(message: string, cause?: unknown): ProviderError {
  return new ProviderError(message, 'PROVIDER_IMAGE_MISSING', { cause });
}

/** A broken picture counts as none, and another one takes its place. */
function ignoreBroken(error: unknown): undefined {
  if (!(error instanceof ImageError)) throw error;
}

/** The first picture of an answer: itself in Base64, or its address. */
export function answeredPicture({ response }: RequestRecord): { data: string } | { url: string } | undefined {
  const [image] = asList(response?.data);
  const { b64_json, url } = isRecord(image) ? image : {};
  if (isFilled(b64_json)) return { data: b64_json };
  return isFilled(url) ? { url } : undefined;
}
