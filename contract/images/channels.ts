import type { ProtocolCapability } from './capabilities.ts';

/** An image channel: the service and the model that make the seller's images. Its key lies apart, encrypted. */
export interface ImageProfile {
  id: string;
  name: string;
  protocol: string;
  base_url: string;
  model: string;
  model_version?: string;
  capability_version?: string;
  price_note?: string;
  /** Further hosts from which its images may be fetched. */
  download_hosts?: string[];
  enabled?: boolean;
  /** Counts the changes of the key. */
  key_revision?: number;
  /** Counts all changes. The built-in channel has none. */
  revision?: number;
  saved_at?: string;
  updated_at?: string;
  /** Only in the channel that comes with the program. */
  is_builtin?: boolean;
  /** The next three only with the protocol `jimeng46_cv`: where the photos lie while they are used. */
  storage_bucket?: string;
  storage_region?: string;
  storage_namespace?: string;
  poll_interval_ms?: number;
}

/** By which service and which model a channel makes its images. */
export type ChannelIdentity = Pick<ImageProfile, 'id' | 'protocol' | 'model'>;

/** Whether a channel is still the one that was chosen: its service and its model can be changed. */
export function isSameChannel(chosen: ChannelIdentity, channel: ChannelIdentity): boolean {
  return chosen.id === channel.id && chosen.protocol === channel.protocol && chosen.model === channel.model;
}

/** A channel in the list of all channels. */
export interface ImageChannel extends ImageProfile {
  /** Its key is stored. Without one, it can make no images. */
  has_key: boolean;
  /** Missing when the program doesn't know the channel's protocol. */
  capability?: ProtocolCapability;
}

/** What the seller enters for a channel. An empty key keeps the stored one. */
export interface ImageProfileForm {
  id: string;
  name: string;
  protocol: string;
  base_url: string;
  model: string;
  model_version?: string;
  price_note?: string;
  download_hosts?: string[];
  api_key?: string;
  /** The next six only with the protocol `jimeng46_cv`. */
  access_key_id?: string;
  secret_access_key?: string;
  storage_bucket?: string;
  storage_region?: string;
  storage_access_key_id?: string;
  storage_secret_access_key?: string;
}

/** Whether a channel's service can be reached. Its key isn't tried, because that could cost money. */
export interface ConnectionTest {
  reachable: boolean;
  network_reachable: boolean;
  authentication_verified: false;
  generation_verified: false;
  layer: string;
  notice: string;
}

/** The channel that comes with the program. Its key comes from the operator, and it makes a limited number of images a day. */
export const BUILTIN_IMAGE_PROFILE = 'system-builtin-seedream';

const SEEDREAM_PROTOCOLS: readonly string[] = ['ark_seedream_5_flash', 'seedream_images_v3'];

/** Whether a channel makes an image with a single request. Others work in tasks. */
export function isSeedream({ protocol }: Pick<ImageProfile, 'protocol'>): boolean {
  return SEEDREAM_PROTOCOLS.includes(protocol);
}

/**
 * The channel that makes a single image for a listing: the built-in one, or the seller's newest when that has no key.
 * Undefined when no channel has one. The page names it before the seller pays.
 */
export function singleImageChannel<P extends ImageProfile & { has_key: boolean }>(
  channels: readonly P[],
): P | undefined {
  const usable = channels.filter(
    channel => channel.has_key && channel.enabled !== false && isSeedream(channel),
  );
  const savedAt = ({ saved_at }: P) => saved_at ?? '';
  const [newest] = usable.toSorted((one, other) => savedAt(other).localeCompare(savedAt(one)));
  return usable.find(({ id }) => id === BUILTIN_IMAGE_PROFILE) ?? newest;
}
