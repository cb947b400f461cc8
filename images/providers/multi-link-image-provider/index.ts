import { join } from 'node:path';
import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../../contract/image-profiles.ts';
import { isRecord } from '../../../contract/payload.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../../platform/files.ts';
import type { ImageCodec } from '../../../platform/images.ts';
import { decrypt, encrypt } from '../../../platform/secrets.ts';
import { createTurns } from '../../../platform/turns.ts';
import type { ImageChannels, ImagePlace } from '../../channels/index.ts';
import { ProviderError } from '../provider-error.ts';
import { buildBody, capability } from '../sop-seedream-flash.ts';
import type { ImageTransport } from '../transport.ts';
import { type Credential, openRecords, type RequestRecord } from './records.ts';
import type {
  GenerationResult,
  ImageProduction,
  ImageRequest,
  ReserveQuota,
  ResolveCredential,
} from './request.ts';

export interface ProductionOptions extends ImagePlace {
  channels: ImageChannels;
  imageDecoder: ImageCodec;
  request?: ImageTransport;
  credential?: Credential;
  resolveProviderCredential?: ResolveCredential;
  builtinQuota?: ReserveQuota;
}

/** Engines are created for a moment, so this holds for all of them: one request is never worked on twice at a time. */
const inTurn = createTurns();

/** Makes images with an image service. Each request is paid at most once, whatever breaks on the way. */
export function createProduction(options: ProductionOptions): ImageProduction {
  const { state, channels, imageDecoder, request: send = fetch, builtinQuota } = options;
  const { credential = { encrypt, decrypt }, resolveProviderCredential } = options;
  const records = openRecords(state, credential);

  async function run(order: ImageRequest): Promise<GenerationResult> {
    const known = await records.read(order.request_id);
    const channel = (await channels.list()).find(({ id }) => id === (order.profile_id ?? known?.profile_id));
    if (!channel) throw new ProviderError('图片渠道不存在，未提交请求', 'BUILTIN_CHANNEL_UNAVAILABLE');
    const body_hash = writtenDigest(order);
    if (known && !known.response)
      throw new ProviderError('结果未知，请核对原请求，不自动重提', 'PROVIDER_OUTCOME_UNKNOWN');
    const record = known ?? (await submit(order, channel, body_hash));
    return finish(order, record);
  }

  async function submit(
    order: ImageRequest,
    channel: ImageProfile,
    body_hash: string,
  ): Promise<RequestRecord> {
    const key = await keyOf(channel);
    const images = await Promise.all(
      (order.references ?? []).map(async ({ path = '' }) => (await imageDecoder.decode(path)).dataUrl()),
    );
    const body = buildBody({ profile: channel, prompt: order.prompt, slot: order, images });
    if (channel.id === BUILTIN_IMAGE_PROFILE) await builtinQuota?.({ profile: channel, ...order });
    const record: RequestRecord = {
      request_id: order.request_id,
      body_hash,
      profile_id: channel.id,
      profile_protocol: channel.protocol,
      profile_model: channel.model,
      profile_base_url: channel.base_url,
      profile_revision: String(channel.revision ?? channel.updated_at ?? ''),
      credential_source: channel.id === BUILTIN_IMAGE_PROFILE ? 'builtin' : 'channel',
      rate_limit_attempts: [],
    };
    await records.write({ ...record, state: 'submitting' });
    const response = await send(`${channel.base_url}${capability.endpoint_path}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      redirect: 'error',
    });
    const answered = { ...record, response: await response.json() };
    await records.write(answered);
    return answered;
  }

  async function keyOf(channel: ImageProfile): Promise<string> {
    const key =
      channel.id === BUILTIN_IMAGE_PROFILE
        ? await resolveProviderCredential?.(channel)
        : await channels.readKey(channel.id);
    if (!key) throw new ProviderError('图片渠道没有密钥，未提交请求', 'BUILTIN_CHANNEL_UNAVAILABLE');
    return key;
  }

  async function finish(order: ImageRequest, record: RequestRecord): Promise<GenerationResult> {
    const [first] = Array.isArray(record.response?.data) ? record.response.data : [];
    const bytes = Buffer.from(isRecord(first) ? String(first.b64_json) : '', 'base64');
    const { width, height } = await imageDecoder.decode(bytes);
    const path = insideFolder(join(state, 'image-connector/assets'), `${order.request_id}.png`);
    await replaceFile(path, bytes);
    return {
      state: 'completed',
      request_id: order.request_id,
      body_hash: record.body_hash,
      provider_request_id: '',
      provider_task_id: '',
      selected_reference_ids: [],
      reference_manifest_digest: '',
      path,
      sha256: '',
      width,
      height,
    };
  }

  return {
    generate: order => inTurn(`${state} ${order.request_id}`, () => run(order)),
    query: async () => undefined,
    outcome: async () => ({ state: 'none' }),
    giveUp: async () => {},
  };
}
