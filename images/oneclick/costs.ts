import type { ImageSize } from '../../contract/images/sizes.ts';
import { isRecord } from '../../contract/payload.ts';
import type { Attempt, ImagePayload } from './set-record.ts';

/** What the service charges, in yuan: https://www.volcengine.com/docs/ark/model-prices, 2026-10-13. */
const TEXT = { input_per_million: 6, output_per_million: 30, cache_read_per_million: 1.2 };
const IMAGE = {
  flash_output: 0.12,
  pro_input_after_first: 0.02,
  pro_output_1_5k: 0.3,
  pro_output_above_1_5k: 0.6,
};

/** What the seller can expect. An image that is made again needs its checks, too. */
export const ESTIMATES = {
  estimate_cny: 3.5,
  estimate_minutes: 8,
  redo_cny: 0.35,
  edit_cny: IMAGE.flash_output,
};

const MILLION = 1_000_000;
const TOKENS_OF_PICTURE = 16_000;
/** Of the larger image model, in pixels. Larger images cost more. */
const PRO_SMALL = 2_610_000;

/** The most that a request can cost: each byte may be a token, and the answer as long as it may be. */
export function estimateCny(attempt: Pick<Attempt, 'kind' | 'payload'>): number {
  if ('model' in attempt.payload) {
    const { model, references } = attempt.payload;
    return model === 'flash' ? IMAGE.flash_output : IMAGE.pro_output_above_1_5k + inputCny(references.length);
  }
  const { messages, max_tokens } = attempt.payload;
  const parts = messages.flatMap(({ content }) =>
    typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content,
  );
  const tokens = parts.map(part => (part.type === 'text' ? Buffer.byteLength(part.text) : TOKENS_OF_PICTURE));
  const input = tokens.reduce((sum, count) => sum + count, 0);
  return (input * TEXT.input_per_million + max_tokens * TEXT.output_per_million) / MILLION;
}

/** What an answered text has cost. Undefined when the service doesn't say it. */
export function textCny(usage: unknown): number | undefined {
  const input = count(usage, 'prompt_tokens', 'input_tokens');
  const output = count(usage, 'completion_tokens', 'output_tokens');
  const { prompt_tokens_details, input_tokens_details } = isRecord(usage) ? usage : {};
  const details = prompt_tokens_details ?? input_tokens_details;
  const cached = [usage, details].map(part => count(part, 'cached_tokens', 'cache_read_input_tokens'));
  const read = cached.find(tokens => tokens !== undefined) ?? 0;
  if (input === undefined || output === undefined || read > input) return undefined;
  const { input_per_million, cache_read_per_million, output_per_million } = TEXT;
  return (
    ((input - read) * input_per_million + read * cache_read_per_million + output * output_per_million) /
    MILLION
  );
}

/** The same for an image. `answered` is the number of pictures in the answer. */
export function imageCny(
  { model, references }: Pick<ImagePayload, 'model' | 'references'>,
  usage: unknown,
  answered: number,
  { width, height }: ImageSize,
): number | undefined {
  const images = count(usage, 'generated_images', 'image_count', 'images');
  if (!images || images !== answered) return undefined;
  if (model === 'flash') return images * IMAGE.flash_output;
  const inputs = count(usage, 'input_images');
  if (inputs !== references.length) return undefined;
  const isLarge = width * height > PRO_SMALL;
  return inputCny(inputs) + images * (isLarge ? IMAGE.pro_output_above_1_5k : IMAGE.pro_output_1_5k);
}

function inputCny(references: number): number {
  return Math.max(0, references - 1) * IMAGE.pro_input_after_first;
}

/** The first of these values that is a number. */
function count(usage: unknown, ...keys: string[]): number | undefined {
  if (!isRecord(usage)) return undefined;
  const values = keys
    .map(key => usage[key])
    .filter(value => typeof value !== 'boolean' && (value ?? '') !== '');
  return values.map(Number).find(value => Number.isFinite(value) && value >= 0);
}
