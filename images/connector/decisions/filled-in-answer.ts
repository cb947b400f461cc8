import { isFilled, isRecord } from '../../../contract/payload.ts';

/** Around what is copied out of a chat. */
const QUOTES = /^[\s"“”]+|[\s"“”]+$/g;

/**
 * Reads a record in which a person has filled in texts. They paste them with quotes of their own or with none, and then the
 * whole is no JSON any more. So each field is read by itself. `fields` are all that the record has, each on its own line.
 */
export function readFilledIn(text: string, fields: readonly string[]): Record<string, unknown> | undefined {
  const whole = parse(text);
  if (isRecord(whole)) return whole;
  const content = text.trimEnd().replace(/\}$/, '');
  // What stands further in belongs to a field itself.
  const [, ...parts] = content.split(new RegExp(`^ {2}"(${fields.join('|')})" *:`, 'm'));
  if (parts.length === 0) return undefined;
  const values = parts.filter((_, place) => place % 2 === 1).map(readField);
  return Object.fromEntries(values.map((value, place) => [parts[place * 2], value]));
}

function readField(part: string): unknown {
  const value = part.trim().replace(/,$/, '');
  const read = parse(value);
  return read === undefined ? value.replace(QUOTES, '') : read;
}

/** The number of the task, in what a service has said when it took one on. */
export function taskIn(given: unknown): string | undefined {
  const { data } = Object(isFilled(given) ? parse(given.replace(QUOTES, '')) : given);
  const { task_id } = Object(data);
  return isFilled(task_id) ? task_id : undefined;
}

/** An answer as the service would have sent it. People also give its image alone, or only the image's address. */
export function answerIn(given: unknown): Record<string, unknown> & { data: object[] } {
  if (isFilled(given)) {
    const text = given.replace(QUOTES, '');
    return answerIn(URL.canParse(text) ? { url: text } : parse(text));
  }
  const answer = isRecord(given) && 'data' in given ? given : { data: given };
  const images = [answer.data].flat().flatMap(image => taskPictures(image) ?? image);
  return { ...answer, data: images.every(isImage) ? images : [] };
}

/** Some services only name the addresses. */
function taskPictures(answer: unknown): object[] | undefined {
  const { image_urls } = Object(answer);
  return Array.isArray(image_urls) ? image_urls.map(url => ({ url })) : undefined;
}

function isImage(image: unknown): image is object {
  return isRecord(image) && (isFilled(image.url) || isFilled(image.b64_json));
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
