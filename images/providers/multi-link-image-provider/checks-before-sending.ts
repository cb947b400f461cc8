/*
 * Turns an order into a request that is ready to send, together with the record kept of it, and
 * hands both back to the caller. The channel and its key come first, then the references and the
 * body, and the record is built from the same channel and references, so that it describes what
 * the body holds. The quota is asked only after the body could be built, so a bad photo or key
 * uses none of it.
 */
import { type ImageProfile, isSeedream } from '../../../contract/images/channels.ts';
import { asText, isRecord } from '../../../contract/payload.ts';
import { ARK } from '../../../contract/service-addresses.ts';
import type { ImageCodec } from '../../../platform/images.ts';
import { type ProviderCode, ProviderError } from '../provider-error.ts';
import { PROTOCOL } from '../sop-seedream-flash.ts';
import { requestBody } from './ark-request-body.ts';
import { type ChannelOptions, openChannel, sourceOf } from './channel-and-key.ts';
import { type TaskRequestOptions, taskRequest } from './jimeng-request.ts';
import type { ImageRequest, ReserveQuota } from './order-types.ts';
import type { RequestRecord } from './request-records.ts';
import { bodyHash, boundTo } from './same-request.ts';
import { readPhotos, selectReferences } from './sent-photos.ts';
import { arkRequest, type ServiceRequest } from './service-connection.ts';

export interface PrepareOptions extends ChannelOptions {
  /** The project root. */
  root: string;
  imageDecoder: ImageCodec;
  builtinQuota?: ReserveQuota;
}

const MODELS = { flash: ARK.imagesModel, pro: ARK.imagesProModel };

export interface PreparedRequest {
  record: RequestRecord;
  ask: ServiceRequest;
}

/** Checks all that a new request needs. The quota comes last, because nothing gives it back. */
export async function prepare(
  order: ImageRequest,
  earlier: RequestRecord | undefined,
  options: PrepareOptions & TaskRequestOptions,
): Promise<PreparedRequest> {
  // A repeated order that names no channel goes back to the channel of its earlier record, not to
  // the one that would be chosen now.
  const { channel: own, key } = await openChannel(
    order.profile_id || earlier?.profile_id,
    options,
    order.is_setting ? 'settings' : 'images',
  );
  // A model in the order replaces protocol and model but keeps the key and id of the channel. This
  // has to come before the references are selected, because the selection depends on the protocol.
  const channel = order.model ? { ...own, protocol: PROTOCOL, model: MODELS[order.model] } : own;
  const references = selectReferences(order, channel.protocol);
  const photos = references.selected;
  const ask = isSeedream(channel)
    ? arkRequest(
        channel,
        ARK.imagesPath,
        key,
        requestBody(channel, order, await readPhotos(photos, order, options)),
      )
    : await taskRequest(channel, key, order, photos, options);
  const bound = boundTo(channel);
  const source = sourceOf(channel);
  // A request that was sent before, but not accepted, has its place in the quota already.
  if (source === 'builtin' && earlier?.credential_source !== source)
    await reserve(channel, order, options.builtinQuota);
  return {
    record: {
      request_id: order.request_id,
      body_hash: bodyHash(order, references, bound),
      ...bound,
      credential_source: source,
      rate_limit_attempts: earlier?.rate_limit_attempts ?? [],
    },
    ask,
  };
}

/**
 * Only an explicit false refuses: undefined, true and { allowed: true } pass, while false and {
 * allowed: false } throw. An error that the hook throws itself goes to the caller unchanged.
 */
async function reserve(
  profile: ImageProfile,
  { request_id, plan_id, link_id, slot_id }: ImageRequest,
  builtinQuota: ReserveQuota | undefined,
): Promise<void> {
  if (!builtinQuota)
    throw new ProviderError('软件自带渠道今天的额度查不到，没有做图，也没有扣费', 'BUILTIN_QUOTA_REQUIRED');
  const answer = await builtinQuota({ profile: { ...profile }, request_id, plan_id, link_id, slot_id });
  const { allowed, message, code } = isRecord(answer) ? answer : { allowed: answer };
  if (allowed !== false) return;
  throw new ProviderError(
    asText(message) || '软件自带渠道今天的额度不够，没有做图，也没有扣费',
    (asText(code) || 'BUILTIN_QUOTA_REFUSED') as ProviderCode,
  );
}
