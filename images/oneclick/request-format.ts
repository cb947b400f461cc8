/*
 * Sends a stored attempt to the model service and brings what comes back into the one Answer shape
 * that text and images share. The payload of a text attempt comes from question, and parse later
 * reads the JSON out of its answer. Paths are kept below the project root on both sides of the
 * call: send joins them to the root just for the request and cuts the root off the path of a new
 * image.
 */
import { join } from 'node:path';
import { asList, isFilled, isRecord } from '../../contract/payload.ts';
import type { TextPart } from '../providers/multi-link-image-provider/order-types.ts';
import { SIDE } from './config.ts';
import { imageCny, textCny } from './costs.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { pathBelow } from './path-below-root.ts';
import type { Answer, Attempt, FileRef, TextPayload } from './set-record.ts';

/** Sends the request of an attempt, or takes up what has been answered to it. It is paid at most once. */
export async function send(
  attempt: Attempt,
  { root, production }: Pick<Engine, 'root' | 'production'>,
): Promise<Answer> {
  const { id: request_id, channel_id: profile_id } = attempt;
  if (attempt.kind === 'text') {
    const { messages, max_tokens } = attempt.payload;
    // Makes a new part instead of changing the old one, so the payload kept in the attempt doesn't
    // take on an absolute path.
    const onDisk = (part: TextPart): TextPart =>
      part.type === 'image_file' ? { ...part, path: join(root, part.path) } : part;
    const { response, provider_request_id } = await production.ask({
      request_id,
      profile_id,
      feature: 'oneclick.text',
      max_tokens,
      messages: messages.map(({ role, content }) => {
        return { role, content: typeof content === 'string' ? content : content.map(onDisk) };
      }),
    });
    const { usage } = response;
    return {
      cost_cny: textCny(usage),
      usage,
      request_id: String(response.id ?? provider_request_id),
      text: textOf(response),
    };
  }
  const { model, prompt, references } = attempt.payload;
  const made = await production.generate({
    request_id,
    profile_id,
    model,
    feature: 'oneclick.image',
    prompt,
    width: SIDE,
    height: SIDE,
    references: references.map((file, index) => ({ asset_id: pictureId(index), ...file })),
    // The request stays the same when the folder is moved.
    reference_paths: Object.fromEntries(
      references.map(({ path }, index) => [pictureId(index), join(root, path)]),
    ),
  });
  const { usage, sha256, width, height } = made;
  return {
    cost_cny: imageCny(attempt.payload, usage, made.answered_pictures, made),
    usage,
    request_id: made.provider_request_id,
    image: { path: pathBelow(root, made.path), sha256, width, height },
  };
}

/**
 * Both the references and their paths get their ids here, which is how the two are matched. The
 * numbers follow the order of the list: index 1 gives "picture-2", and the repair and edit prompts
 * speak of picture 2, so reordering references changes what they point at.
 */
function pictureId(index: number): string {
  return `picture-${index + 1}`;
}

/** What the text model is asked, and the pictures that it has to look at for that. */
export function question(
  system: string,
  text: string,
  max_tokens: number,
  pictures: FileRef[] = [],
): TextPayload {
  const files = pictures.map(({ path, sha256 }): TextPart => ({ type: 'image_file', path, sha256 }));
  // Without pictures the content stays a plain string, which send passes on untouched; with
  // pictures the text comes first.
  const content = files.length > 0 ? [{ type: 'text' as const, text }, ...files] : text;
  return {
    messages: [
      { role: 'system', content: system },
      { role: 'user', content },
    ],
    max_tokens,
  };
}

/**
 * Each step down falls back to an empty record, so an answer of an unexpected shape gives
 * undefined instead of throwing here.
 */
function textOf(response: Record<string, unknown>): string | undefined {
  const [choice] = asList(response.choices);
  const { message } = isRecord(choice) ? choice : {};
  const { content } = isRecord(message) ? message : {};
  return isFilled(content) ? content : undefined;
}

/** What a model has answered as JSON, which some put between three back-ticks. */
export function parse({ text }: Answer): unknown {
  try {
    // The fence is cut only at the very start and end. Words before it stay in place, and the
    // answer then fails as unreadable.
    return JSON.parse((text ?? '').replace(/^\s*```(?:json)?\s*/, '').replace(/\s*```\s*$/, ''));
  } catch {
    throw fail('模型的回答无法读取');
  }
}
