/*
 * Builds image requests with a hash of their content, passes them to a transport that the caller
 * supplies, and stores delivered images below one folder. `submit` turns the input into a body and
 * returns a receipt, which the caller hands to `query` later, together with the channel's id.
 * `download` is independent of both and takes the bytes themselves. No state is kept between the
 * calls, so whatever links them travels in the receipt.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute, join, normalize, resolve } from 'node:path';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { bytesDigest, writtenDigest } from '../../../platform/digest.ts';
import { insideFolder, partBelow, replaceFile } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { ProviderError } from '../provider-error.ts';
import type { Reference } from './order-types.ts';
import { type ListedReference, manifest } from './sent-photos.ts';

export interface ManagedOptions {
  /** The folder that images are stored in. */
  root: string;
  /**
   * A profile without a protocol or a model is refused just like a missing one.
   */
  profileReader(id: string): ImageProfile | undefined;
  transport: ManagedTransport;
  /** The key of a channel. */
  credentialReader?(id: string): string | Promise<string>;
}

/** Speaks to the image service. */
export interface ManagedTransport {
  /**
   * `secret` is undefined when there is no `credentialReader`. An answer without a filled
   * `provider_request_id` counts as an unknown outcome.
   */
  submit(request: {
    profile: ImageProfile;
    secret?: string;
    request_id: string;
    body: ManagedBody;
  }): Promise<{ provider_request_id: string; provider_task_id?: string }>;
  query(task: {
    profile: ImageProfile;
    provider_request_id: string;
    provider_task_id: string;
  }): Promise<ManagedReply>;
}

/**
 * Further fields are handed on to the caller, except `request_id` and `body_hash`, which `query`
 * sets from the receipt.
 */
export interface ManagedReply {
  state: (typeof STATES)[number];
  [field: string]: unknown;
}

/** What an image is made from. */
export interface ManagedInput {
  plan_id: string;
  link_id: string;
  /** Without `reference_ids`, the image is made from all photos. */
  slot: { slot_id: string; request_id?: string; reference_ids?: string[]; width?: number; height?: number };
  /** The digest of what the prompt was made from. */
  source_digest: string;
  references: Reference[];
  prompt?: string;
  profile_id: string;
}

export interface ManagedBody {
  source_digest: string;
  plan_id: string;
  link_id: string;
  slot_id: string;
  prompt: string;
  references: ListedReference[];
  /**
   * Covers all photos of the input, not just the chosen ones. If the slot takes photo 2 of two, a
   * changed digest of photo 1 still changes the body and its hash.
   */
  reference_manifest_digest: string;
  width?: number;
  height?: number;
}

/** The caller keeps it: without it, nobody finds the request again. */
export interface Receipt {
  state: 'submitted';
  request_id: string;
  body_hash: string;
  provider_request_id: string;
  provider_task_id: string;
  /**
   * All listed photos of the input, whereas the body holds the chosen ones.
   */
  references: ListedReference[];
}

/** An image as it was received, with its place in the folder or with what it is for. */
export type Delivery = { bytes: Uint8Array; sha256?: string } & (
  | { path: string }
  | { link_id: string; slot_id: string }
);

/**
 * Gives both the type of `state` and the check in `query`, so a new state is added here once.
 */
const STATES = ['pending', 'completed', 'failed', 'unknown'] as const;

/** Orders images for a caller that keeps account of them itself. Nothing is recorded or repeated here. */
export function create({ root, profileReader, transport, credentialReader }: ManagedOptions) {
  if (!isFilled(root)) throw refuse('没有指定存放图片的文件夹');

  function channel(id: string): ImageProfile {
    const profile = profileReader(id);
    if (!profile?.protocol || !profile.model) throw refuse('图片渠道配置不存在');
    // A copy, so that a transport that changes the profile doesn't change the caller's own.
    return structuredClone(profile);
  }

  function request(input: ManagedInput) {
    const { plan_id, link_id, slot, source_digest, prompt = '', profile_id } = input;
    if (!plan_id || !link_id || !slot?.slot_id || !source_digest) throw refuse('图片请求身份或来源摘要缺失');
    const references = manifest(input.references);
    const all = references.map(({ asset_id }) => asset_id);
    // An empty list means the same as none: all photos.
    const chosen = slot.reference_ids?.length ? slot.reference_ids : all;
    // With ["1", "1"] the set has one entry for two ids, so the repetition is refused. An id that
    // isn't listed is refused, too.
    if (new Set(chosen).size < chosen.length || !chosen.every(id => all.includes(id)))
      throw refuse('参考图重复，或不在这次请求的图片里');
    const { slot_id, width, height } = slot;
    // The photos keep the order of the input, whatever the order of the chosen ids: ["2", "1"] and
    // ["1", "2"] give the same body and hash.
    const body: ManagedBody = {
      source_digest,
      plan_id,
      link_id,
      slot_id,
      prompt,
      references: references.filter(({ asset_id }) => chosen.includes(asset_id)),
      reference_manifest_digest: writtenDigest(references),
      width,
      height,
    };
    // The id stays out of the body, so equal content has an equal hash under different ids. Each
    // call without `slot.request_id` draws a new id, also when `submit` calls this.
    const request_id = slot.request_id || randomUUID();
    return { request_id, body, body_hash: writtenDigest(body), profile: channel(profile_id), references };
  }

  async function submit(input: ManagedInput): Promise<Receipt> {
    const { request_id, body, body_hash, profile, references } = request(input);
    // Read outside the `try`: when the key can't be had, nothing was sent, and the error reaches
    // the caller unchanged.
    const secret = await credentialReader?.(profile.id || input.profile_id);
    try {
      const reply = await transport.submit({ profile, secret, request_id, body });
      const { provider_request_id, provider_task_id = '' } = reply;
      if (!isFilled(provider_request_id)) throw refuse('图片provider未返回明确请求编号');
      return { state: 'submitted', request_id, body_hash, provider_request_id, provider_task_id, references };
    } catch (cause) {
      // From the call of the transport on, a failure can't prove that the service didn't take the
      // request. The id and the hash go along, because the caller gets no receipt.
      const details = { request_id, body_hash };
      throw new ProviderError('图片请求结果未知，不自动重提', 'PROVIDER_OUTCOME_UNKNOWN', { details, cause });
    }
  }

  async function query(receipt: Receipt & { profile_id: string }) {
    const { profile_id, request_id, body_hash, provider_request_id, provider_task_id = '' } = receipt;
    if (!provider_request_id) throw refuse('缺少provider请求编号');
    const reply = await transport.query({
      profile: channel(profile_id),
      provider_request_id,
      provider_task_id,
    });
    // The first check keeps a reply of null from failing at `reply.state`.
    if (!isRecord(reply) || !STATES.includes(reply.state)) throw refuse('provider返回未知状态');
    // The receipt's values come last and so win over fields of the same name in the reply.
    return { ...structuredClone(reply), request_id, body_hash };
  }

  async function download(delivery: Delivery) {
    const { bytes, sha256 } = delivery;
    if (!(bytes instanceof Uint8Array)) throw refuse('provider图片响应不是二进制内容');
    const digest = bytesDigest(bytes);
    // Compared before writing, so a mismatch leaves an earlier file as it was. Without an
    // announced digest there is nothing to compare.
    if (sha256 && sha256 !== digest) throw refuse('provider图片SHA256校验失败');
    const path =
      'path' in delivery
        ? normalize(delivery.path)
        : join('links', delivery.link_id, `${delivery.slot_id}.png`);
    await replaceFile(managedPath(root, path), bytes);
    return { path, sha256: digest, bytes: bytes.length };
  }

  return { request, submit, query, download, managedPath: (path: string) => managedPath(root, path) };
}

/** The absolute path of something in a folder, or of the folder itself. */
export function managedPath(root: string, path: string): string {
  // An empty path is refused; the folder itself is named by ".". An absolute path is refused even
  // if it lies in the folder.
  if (!path || isAbsolute(path) || path.includes('\0')) throw refuse('图片托管路径无效');
  const folder = resolve(root);
  const target = resolve(folder, path);
  // "." and "a/.." end here. "../b" resolves to a place beside the folder and is refused below.
  if (target === folder) return folder;
  const below = partBelow(folder, target);
  if (!below) throw refuse('图片托管路径越界');
  return insideFolder(folder, below);
}
