import type { ImageProfile } from '../../../contract/images/channels.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import type { ImageCodec } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { body, readCredential, signed, submitted, uploadReferences } from '../sop-jimeng/index.ts';
import type { ImageTransport } from '../transport.ts';
import type { ImageRequest } from './order-types.ts';
import { type ListedReference, sentCopies } from './sent-photos.ts';
import type { ServiceRequest } from './service-connection.ts';

export interface TaskRequestOptions {
  root: string;
  imageDecoder: ImageCodec;
  request: ImageTransport;
  /** Whether the seller doesn't want to wait any more. */
  isStopping(): boolean;
}

/** What submits a task. The service reads the photos itself, so they are stored for it first. That costs nothing. */
export async function taskRequest(
  channel: ImageProfile,
  key: string,
  order: ImageRequest,
  selected: ListedReference[],
  options: TaskRequestOptions,
): Promise<ServiceRequest> {
  const credential = readCredential(key);
  const task = body(order.prompt ?? '', order);
  const job = {
    id: order.plan_id || order.request_id,
    profile: channel,
    photos: sentCopies(selected, order, options),
  };
  const image_urls = await uploadReferences(job, credential, options.request);
  // Many photos take minutes.
  if (options.isStopping()) throw refuse('已停止制作，这张图片没有提交，也没有扣费');
  const request = signed(JIMENG.submit, { ...task, image_urls }, credential);
  return {
    service: '即梦',
    url: request.url,
    headers: request.headers,
    body: request.body,
    keys: Object.values(credential),
    taskIn: submitted,
  };
}
