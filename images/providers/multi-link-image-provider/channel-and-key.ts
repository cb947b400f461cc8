import {
  BUILTIN_IMAGE_PROFILE,
  type ImageProfile,
  isSeedream,
  singleImageChannel,
} from '../../../contract/images/channels.ts';
import { isFilled } from '../../../contract/payload.ts';
import { requireOfficialHost } from '../../channels/address.ts';
import type { ImageChannels } from '../../channels/index.ts';
import { isKey } from '../../channels/key-file.ts';
import { TEXT_CHANNEL } from '../builtin-image-provider/channels.ts';
import { ProviderError } from '../provider-error.ts';
import type { ResolveCredential, ResolveProfile, ServiceChannel } from './order-types.ts';

export interface ChannelOptions {
  channels: ImageChannels;
  /** Gives a channel with its key when no stored one can be used. */
  resolveProfile?: ResolveProfile;
  resolveProviderCredential?: ResolveCredential;
}

export type CredentialSource = 'builtin' | 'channel';

const LONGEST_MODEL = 150;

/**
 * The channel for a new request, and the key that its service gets. A channel that is named is never replaced. Its text model is
 * paid with the same key, except that the program's own channel has another one for it. Jimeng only makes settings.
 */
export async function openChannel(
  id: string | undefined,
  options: ChannelOptions,
  use: 'images' | 'settings' | 'texts' = 'images',
): Promise<{ channel: ImageProfile; key: string }> {
  const { profile: channel, secret } = await choose(id, options);
  const { model } = channel;
  const isJimeng = channel.protocol === 'jimeng46_cv';
  const isAble = isSeedream(channel) || (isJimeng && use === 'settings');
  if (!isAble) throw unavailable('这个图片渠道不能直接制作图片，请换一个渠道');
  if (!isFilled(model) || model.length > LONGEST_MODEL)
    throw unavailable('图片渠道的模型名称无效，请在图片渠道里修改');
  requireOfficialHost(channel);
  const source = sourceOf(channel);
  const payer = source === 'builtin' && use === 'texts' ? { ...channel, id: TEXT_CHANNEL.id } : channel;
  const key = secret ?? (await keyText(payer, source, options));
  // Jimeng's has several parts, and whoever submits a task reads them.
  if (!isJimeng && !isKey(key)) throw unavailable('图片渠道的密钥格式无效，请在图片渠道里重新填写');
  return { channel, key };
}

/** Whose key a channel uses. */
export function sourceOf({ id }: ServiceChannel): CredentialSource {
  return id === BUILTIN_IMAGE_PROFILE ? 'builtin' : 'channel';
}

export async function keyText(
  channel: ServiceChannel,
  source: CredentialSource,
  { channels, resolveProviderCredential }: ChannelOptions,
): Promise<string> {
  if (source === 'builtin') {
    const key = await resolveProviderCredential?.({ ...channel });
    if (isFilled(key)) return key;
    throw unavailable('内置图片凭据无效，未提交生成请求');
  }
  const key = await channels.readKey(channel.id);
  if (isFilled(key)) return key;
  throw unavailable('图片渠道没有密钥，请先在图片渠道里填写');
}

async function choose(
  id: string | undefined,
  { channels, resolveProfile }: ChannelOptions,
): Promise<{ profile: ImageProfile; secret?: string }> {
  const listed = (await channels.list()).map(channel => ({ ...channel, has_key: channels.hasKey(channel) }));
  const profile = id
    ? listed.find(channel => channel.id === id && channel.enabled !== false)
    : singleImageChannel(listed);
  if (profile) return { profile };
  const offered = await resolveProfile?.();
  if (offered && isFilled(offered.secret) && (!id || offered.profile.id === id)) return offered;
  throw unavailable(id ? '图片渠道已删除或停用，请换一个渠道' : '没有启用的Seedream图片渠道');
}

function unavailable(message: string): ProviderError {
  return new ProviderError(message, 'BUILTIN_CHANNEL_UNAVAILABLE');
}
