import type { ImageProfile } from '../../../contract/images/channels.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { ProviderError } from '../provider-error.ts';
import { body as jimengBody } from '../sop-jimeng/index.ts';
import { PROTOCOL, sizeFor, type WantedSize } from '../sop-seedream-flash.ts';
import type { ImageRequest, ServiceChannel } from './order-types.ts';
import { type SelectedReferences, selectReferences } from './sent-photos.ts';

/** A channel as it was when a request was bound to it. The seller may change it later. */
export interface BoundChannel {
  profile_id: string;
  profile_protocol: string;
  profile_model: string;
  profile_base_url: string;
  profile_revision: string;
}

export function boundTo({ id, protocol, model, base_url, revision, updated_at }: ImageProfile): BoundChannel {
  return {
    profile_id: id,
    profile_protocol: protocol,
    profile_model: model,
    profile_base_url: base_url,
    profile_revision: String(revision || updated_at || ''),
  };
}

/** A channel as a request has known it, also when the seller has deleted it since. */
export function channelOf(bound: BoundChannel): ServiceChannel {
  const { profile_id, profile_protocol, profile_model, profile_base_url } = bound;
  return { id: profile_id, protocol: profile_protocol, base_url: profile_base_url, model: profile_model };
}

/** The digest of all that determines an image. The order of the keys counts. */
export function bodyHash(
  order: ImageRequest,
  { manifest_digest, selected, ids }: SelectedReferences,
  channel: BoundChannel,
): string {
  const { plan_id, link_id, slot_id, request_id, source_digest, prompt = '', width, height } = order;
  const { kind = 'main', primary_reference_id } = order;
  return writtenDigest({
    plan_id,
    link_id,
    slot_id,
    request_id,
    source_digest,
    prompt,
    selected_reference_ids: ids,
    ...(primary_reference_id && { primary_reference_id }),
    reference_manifest_digest: manifest_digest,
    references: selected.map(({ asset_id, sha256, path }) => ({ asset_id, sha256, path })),
    width,
    height,
    kind,
    generation_parameters: parametersFor(channel.profile_protocol, kind, { width, height }),
    provider_config: {
      id: channel.profile_id,
      protocol: channel.profile_protocol,
      model: channel.profile_model,
      base_url: channel.profile_base_url,
      revision: channel.profile_revision,
    },
  });
}

/** Refuses a known request that has another content now. It is compared with the channel as it was. */
export function requireSame(order: ImageRequest, known: BoundChannel & { body_hash: string }): void {
  const isElsewhere = order.profile_id && order.profile_id !== known.profile_id;
  const references = selectReferences(order, known.profile_protocol);
  if (isElsewhere || bodyHash(order, references, known) !== known.body_hash)
    throw new ProviderError('同request_id绑定内容发生变化', 'PROVIDER_OUTCOME_UNKNOWN');
}

function parametersFor(protocol: string, kind: string, slot: WantedSize): object {
  if (protocol === 'jimeng46_cv') {
    const { width, height, force_single } = jimengBody('-', { kind });
    return { width, height, force_single };
  }
  const size = protocol === PROTOCOL ? sizeFor(slot) : '2K';
  return { size, output_format: 'png', response_format: 'url', watermark: false, stream: false };
}
