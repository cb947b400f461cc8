import type { ImageProtocol } from '../../contract/images/capabilities.ts';
import { asList, isFilled, isRecord } from '../../contract/payload.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { PROTOCOLS } from './sop-image-capabilities.ts';

export const PROTOCOL = 'ark_seedream_5_flash' satisfies ImageProtocol;
export const capability = PROTOCOLS[PROTOCOL];

const { model_id, model_alias, base_url, reference_input_limit, pixel_total_range, aspect_ratio_range } =
  capability;

/** The channel for callers that have none of their own. */
export const DEFAULT_PROFILE = Object.freeze({
  protocol: PROTOCOL,
  name: '火山方舟 Seedream 5.0 Flash',
  model: model_id,
  base_url,
  model_alias,
});

/** The model that a channel uses. Sellers can type a short name for it. */
export function modelOf({ model }: { model: string }): string {
  return model === model_alias ? model_id : model;
}

/** The wanted size: a text such as "2K" or "2048x2048", or a width and a height in pixels. */
export interface WantedSize {
  size?: string;
  width?: number;
  height?: number;
}

interface BodyParts {
  profile?: { protocol?: string; model?: string };
  prompt?: unknown;
  slot?: WantedSize;
  /** Photos as data URLs. */
  images?: unknown;
}

export interface FlashBody {
  model: string;
  prompt: string;
  size: string;
  output_format: 'png';
  response_format: 'url';
  watermark: false;
  stream: false;
  image?: string | string[];
}

/** One image of an answer: its address, or the image itself in Base64. */
export interface AnsweredImage {
  kind: 'url' | 'b64_json';
  value: string;
}

const NAMED_SIZES: unknown[] = ['1K', '1.5K', '2K'];
const PIXEL_SIZE = /^([1-9]\d*)x([1-9]\d*)$/;
const LONGER_SIDE = 2048;

export function validPixels(value: unknown): boolean {
  const [, width, height] = PIXEL_SIZE.exec(String(value ?? '')) ?? [];
  const pixels = Number(width) * Number(height);
  return (
    Number.isSafeInteger(pixels) &&
    isWithin(pixels, pixel_total_range) &&
    isWithin(Number(width) / Number(height), aspect_ratio_range)
  );
}

/** The size as the service takes it. One that it doesn't take is scaled, with the same proportions where they fit. */
export function sizeFor({ size, width, height }: WantedSize = {}): string {
  if (size !== undefined && !NAMED_SIZES.includes(size) && !validPixels(size))
    throw refuse('图片尺寸不符合 Seedream 5.0 Flash 的要求');
  if (size) return size;
  if (!isSide(width) || !isSide(height)) return '2K';
  const wanted = `${width}x${height}`;
  if (validPixels(wanted)) return wanted;
  const factor = LONGER_SIDE / Math.max(width, height);
  const scaled = `${Math.round(width * factor)}x${Math.round(height * factor)}`;
  return validPixels(scaled) ? scaled : '2K';
}

export function buildBody({
  profile = DEFAULT_PROFILE,
  prompt,
  slot,
  images = [],
}: BodyParts = {}): FlashBody {
  if (profile?.protocol !== PROTOCOL) throw refuse('Flash adapter requires ark_seedream_5_flash profile');
  if (profile.model && profile.model !== model_id && profile.model !== model_alias)
    throw refuse('Flash adapter拒绝未验证的model');
  if (!isFilled(prompt)) throw refuse('图片还没有制作要求，没有做图，也没有扣费');
  if (!Array.isArray(images) || images.length > reference_input_limit)
    throw refuse('Seedream 5.0 Flash最多接收10张参考图');
  if (!images.every(isFilled)) throw refuse('照片打不开，没有做图，也没有扣费');
  return {
    model: model_id,
    prompt: prompt.trim(),
    size: sizeFor(slot),
    output_format: 'png',
    response_format: 'url',
    watermark: false,
    stream: false,
    ...(images.length > 0 && { image: images.length === 1 ? images[0] : images }),
  };
}

/** Only checks the form of an answer: it fetches and decodes nothing. Nobody asks for this and the next two yet. */
export function parseResponse(json: unknown): {
  model: unknown;
  items: AnsweredImage[];
  usage: unknown;
} {
  const answer = isRecord(json) ? json : {};
  const data = asList(answer.data);
  if (data.length === 0) throw refuse('图片服务没有返回图片');
  return { model: answer.model ?? null, items: data.map(answeredImage), usage: answer.usage ?? null };
}

/** What is known when no answer came. */
export function unknownResult(error?: unknown) {
  return {
    state: 'submitting',
    category: 'provider_result_unknown',
    reason: error ? messageOf(error) : 'provider response unknown',
    automatic_retry_allowed: false,
    idempotency: capability.idempotency,
  };
}

export const bodyDigest = writtenDigest;

function answeredImage(item: unknown): AnsweredImage {
  const { url, b64_json } = isRecord(item) ? item : {};
  if (url && typeof url === 'string') return { kind: 'url', value: url };
  if (b64_json && typeof b64_json === 'string') return { kind: 'b64_json', value: b64_json };
  throw refuse('图片服务返回的内容里没有图片');
}

function isSide(value: unknown): value is number {
  return Number.isFinite(value) && Number(value) > 0;
}

function isWithin(value: number, [least, most]: readonly [number, number]): boolean {
  return value >= least && value <= most;
}
