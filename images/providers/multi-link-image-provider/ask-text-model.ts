/*
 * Sends a question to the text model and keeps a record of it under its `request_id`. `askModel`
 * answers from a closed record if there is one; otherwise `send` prepares the request, writes the
 * record and hands both to `submit`. `questionDigest` ties a record to what was asked, so an id
 * can't be used again for another question. Pictures enter the body as separate pieces and the
 * digest as their `sha256`.
 */
import { randomUUID } from 'node:crypto';
import { ARK } from '../../../contract/service-addresses.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { ProviderError, unusable } from '../provider-error.ts';
import { openChannel, sourceOf } from './channel-and-key.ts';
import type { PreparedRequest } from './checks-before-sending.ts';
import type { TextPart, TextRequest, TextResult } from './order-types.ts';
import { submit } from './record-answer.ts';
import type { RequestRecord } from './request-records.ts';
import { boundTo } from './same-request.ts';
import { type Engine, isOpen, notSent, withoutAnswer } from './send-or-resume.ts';
import { readPhotos } from './sent-photos.ts';
import { arkRequest } from './service-connection.ts';

/** In the record of a request, it tells a text from an image. */
const TEXT_PROTOCOL = 'ark_chat';

export function isTextRequest({ profile_protocol }: Pick<RequestRecord, 'profile_protocol'>): boolean {
  return profile_protocol === TEXT_PROTOCOL;
}

/** Asks a text model once, and keeps what it has answered: it is paid, like an image. */
export async function askModel(question: TextRequest, engine: Engine): Promise<TextResult> {
  const { records } = engine;
  const { request_id } = question;
  if (records.isGivenUp(request_id)) throw unusable('这次请求已经放弃，请再试一次');
  const known = await records.read(request_id);
  // A closed record is never sent again: it gives its answer or an error. An unknown or open one
  // goes to `send`.
  const record = known && !isOpen(known) ? answered(question, known) : await send(question, engine);
  const { response = {}, provider_request_id = '' } = record;
  return { request_id, provider_request_id, response };
}

function answered(question: TextRequest, known: RequestRecord): RequestRecord {
  // The same id with another question must not get the answer to the first one.
  if (known.body_hash !== questionDigest(question))
    throw new ProviderError('同request_id绑定内容发生变化', 'PROVIDER_OUTCOME_UNKNOWN');
  if (!known.response) throw withoutAnswer(known);
  return known;
}

async function send(question: TextRequest, engine: Engine): Promise<RequestRecord> {
  const prepared = await prepareQuestion(question, engine).catch(notSent);
  // The record says 'submitting' before anything leaves, so a crash during sending still leaves a
  // trace. Up to here, failures go through `notSent`; those of `submit` don't, because by then the
  // request may have gone out.
  await engine.records.write({ ...prepared.record, state: 'submitting' }).catch(notSent);
  return submit(prepared, question, engine);
}

async function prepareQuestion(question: TextRequest, options: Engine): Promise<PreparedRequest> {
  const { channel: own, key } = await openChannel(question.profile_id, options, 'texts');
  // The record is bound to this changed channel, not to the stored one, so that `isTextRequest`
  // can recognize it.
  const channel = { ...own, protocol: TEXT_PROTOCOL, model: ARK.chatModel };
  const body = await questionBody(question, options);
  return {
    record: {
      request_id: question.request_id,
      body_hash: questionDigest(question),
      ...boundTo(channel),
      credential_source: sourceOf(channel),
      rate_limit_attempts: [],
    },
    ask: arkRequest(channel, ARK.chatPath, key, body),
  };
}

/** Pictures count by their content: the folder can be moved. */
function questionDigest({ messages, max_tokens }: TextRequest): string {
  // The path is left out, so the same photo in another folder gives the same digest. Changing what
  // is counted here would make earlier records look like other questions.
  const shown = (part: TextPart) => (part.type === 'text' ? part : part.sha256);
  const said = messages.map(({ role, content }) => {
    return { role, content: typeof content === 'string' ? content : content.map(shown) };
  });
  return writtenDigest({ messages: said, max_tokens });
}

/** The pictures have many megabytes. So each is a piece of its own, for which the text only keeps a place. */
async function questionBody({ messages, max_tokens }: TextRequest, options: Engine): Promise<Blob> {
  // The order of messages and parts has to stay, because the places in the JSON text are filled in
  // this order.
  const files = messages.flatMap(({ content }) =>
    typeof content === 'string' ? [] : content.filter(part => part.type === 'image_file'),
  );
  const references = files.map(({ path, sha256 }, index) => {
    return { asset_id: String(index), name: '', path, sha256, index };
  });
  const photos = await readPhotos(references, {}, options);
  // Random, so that no text in the messages contains it by chance and gets split there.
  const url = randomUUID();
  const sent = (part: TextPart) => (part.type === 'text' ? part : { type: 'image_url', image_url: { url } });
  const body = JSON.stringify({
    model: ARK.chatModel,
    messages: messages.map(({ role, content }) => {
      return { role, content: typeof content === 'string' ? content : content.map(sent) };
    }),
    max_tokens,
    stream: false,
    thinking: { type: 'disabled' },
    response_format: { type: 'json_object' },
  });
  const pieces: BlobPart[] = [];
  // With two pictures, the split gives three texts: text 0, photo 0, text 1, photo 1, text 2.
  // Before the first text there is no photo, as `photos[-1]` is undefined. The quotes go away with
  // the placeholder, so each photo has to be a complete JSON string with its own.
  for (const [index, text] of body.split(`"${url}"`).entries()) {
    const photo = photos[index - 1];
    pieces.push(...(photo ? [photo] : []), text);
  }
  return new Blob(pieces);
}
