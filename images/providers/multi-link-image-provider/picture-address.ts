import { BUILTIN_IMAGE_PROFILE } from '../../../contract/images/channels.ts';
import { IF_TRUSTED } from '../../../contract/recognized-messages.ts';
import { ARK, JIMENG } from '../../../contract/service-addresses.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImageChannels } from '../../channels/index.ts';
import { unusable } from '../provider-error.ts';
import { PROTOCOL } from '../sop-seedream-flash.ts';
import type { BoundChannel } from './same-request.ts';

/** Where each service keeps its finished pictures. */
const DOMAINS = new Map<string, readonly string[]>([
  [PROTOCOL, ARK.pictureDomains],
  ['jimeng46_cv', JIMENG.pictureDomains],
]);

/**
 * Checks where a picture lies. An answer must not lead the program to any host. Which further hosts are allowed is asked
 * each time, so that the seller can add one for a picture that is already paid.
 */
export async function pictureAddress(
  text: string,
  { profile_id, profile_protocol, profile_base_url }: BoundChannel,
  channels: ImageChannels,
): Promise<URL> {
  const address = URL.parse(text);
  if (!address) throw unusable('provider图片URL无效');
  if (address.protocol !== 'https:' || address.username || address.password)
    throw unusable('provider图片URL必须使用HTTPS且不得携带凭据');
  const { host } = address;
  const isOwn =
    host === URL.parse(profile_base_url)?.host ||
    DOMAINS.get(profile_protocol)?.some(domain => host.endsWith(`.${domain}`));
  if (isOwn) return address;
  const channel = (await channels.list()).find(({ id }) => id === profile_id);
  if (channel?.download_hosts?.includes(host)) return address;
  // The seller can't change this channel, only order another image.
  if (profile_id === BUILTIN_IMAGE_PROFILE) throw unusable('provider图片URL域名未获准');
  throw refuse(`provider图片URL域名未获准。${IF_TRUSTED}${host}，请把它加到图片渠道的下载域名里，再试一次`);
}
