/*
 * Turns the form for an image channel into a stored channel and its key. Within one change of the
 * channel list, saveChannel has the fields checked by enteredChannel, gets the key, stores it if
 * it is new, and puts the channel back with its revision. Two counters result: key_revision grows
 * with a different key, and revision with any difference in content, which includes key_revision.
 */
import type { ImageProfile, ImageProfileForm } from '../../contract/images/channels.ts';
import { asList, asText } from '../../contract/payload.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { endpoint } from '../channels/address.ts';
import { CHANNEL_ID, type ImageChannels } from '../channels/index.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { config } from '../providers/sop-jimeng/index.ts';
import { PROTOCOL as FLASH, capability as flash } from '../providers/sop-seedream-flash.ts';
import { enteredKey } from './entered-key.ts';

/** Ids of channels that come with the program. Windows finds their keys also under names in capital letters. */
const BUILTIN_ID = /^system-builtin-/i;
const MOST_HOSTS = 20;
const HOST = /^([a-z0-9-]+\.)+[a-z]{2,}$/;

/** Stores what the seller has entered for a channel. Everything is checked before anything is stored. */
export function saveChannel(channels: ImageChannels, form: ImageProfileForm): Promise<ImageProfile[]> {
  return channels.change(async list => {
    const saved = list.find(({ id }) => id === form.id);
    // Has to stay before keepKey, so that a refused field leaves the stored key alone.
    const entered = enteredChannel(form, saved);
    const key = await enteredKey(channels, form, saved);
    // Without an entered key the earlier count stays. A new channel then has none, and the field
    // is left out below.
    const key_revision = key ? await keepKey(channels, form.id, key, saved) : saved?.key_revision;
    const channel = { ...entered, ...(key_revision !== undefined && { key_revision }) };
    // A new channel gets 0 + 1 = 1. One saved at 4 stays at 4 if nothing differs, and becomes 5
    // otherwise.
    const revision = (saved?.revision ?? 0) + (saved && hasSameContent(channel, saved) ? 0 : 1);
    const others = list.filter(({ id }) => id !== form.id);
    // The channel moves to the end of the list, and its time is renewed even when its revision
    // isn't.
    return [...others, { ...channel, revision, saved_at: new Date().toISOString() }];
  });
}

function enteredChannel(form: ImageProfileForm, saved?: ImageProfile): ImageProfile {
  const { id, protocol } = form;
  if (BUILTIN_ID.test(asText(id))) throw refuse('软件自带的图片渠道不能修改');
  if (!CHANNEL_ID.test(asText(id))) throw refuse('这个图片渠道无法保存，请新建一个');
  const channel = {
    id,
    name: filled('渠道名称', form.name, 80),
    protocol: capabilityFor(protocol).protocol,
    base_url: '',
    model: filled('模型', form.model, 150),
    model_version: limited('模型版本', form.model_version, 120).trim(),
    price_note: limited('费用说明', form.price_note, 200),
    download_hosts: enteredHosts(form.download_hosts),
  };
  // What config returns is spread last, so it wins over the general fields above.
  if (protocol === 'jimeng46_cv') return { ...channel, ...config(form, saved) };
  const base_url = endpoint(form.base_url);
  if (protocol !== FLASH) return { ...channel, base_url };

  const { model_id, model_alias, model_version, version } = flash;
  // The alias is accepted, but the model's id is what gets stored. An entered model version is
  // likewise replaced by the one of the capability.
  if (![model_id, model_alias].some(model => model === channel.model))
    throw refuse(`模型应为 ${model_id}，请在“更多设置”里点“恢复默认接口和模型”`);
  // Compared after endpoint() has read the entry, not with the text as typed.
  if (base_url !== flash.base_url)
    throw refuse(`接口地址应为 ${flash.base_url}，请在“更多设置”里点“恢复默认接口和模型”`);
  return { ...channel, base_url, model: model_id, model_version, capability_version: version };
}

function enteredHosts(entered: unknown): string[] {
  // Addresses are compared in small letters.
  const hosts = asList(entered).map(host => asText(host).toLowerCase());
  // Exactly 20 are still allowed. Repeated hosts count each time.
  if (hosts.length > MOST_HOSTS) throw refuse(`下载域名最多 ${MOST_HOSTS} 个`);
  const wrong = hosts.find(host => !HOST.test(host));
  if (wrong !== undefined) throw refuse(`下载域名“${wrong}”有误，请只填域名，例如images.example.com`);
  return hosts;
}

/**
 * The limit applies before trimming: 80 characters and a space are too long for a name. Spaces
 * alone count as empty.
 */
function filled(field: string, entered: unknown, most: number): string {
  const text = limited(field, entered, most).trim();
  if (!text) throw refuse(`请填写${field}`);
  return text;
}

/**
 * Returns the text untrimmed, so a price note keeps its outer spaces. Callers that don't want them
 * trim themselves.
 */
function limited(field: string, entered: unknown, most: number): string {
  const text = asText(entered);
  if (text.length > most) throw refuse(`${field}最多 ${most} 个字`);
  return text;
}

/** Stores a key, and counts its changes. */
async function keepKey(
  channels: ImageChannels,
  id: string,
  key: string,
  { key_revision = 0 }: Partial<ImageProfile> = {},
): Promise<number> {
  // A key that can't be decrypted any more, for example after a move to another computer, is replaced like any other.
  const stored = await channels.readKey(id).catch(() => undefined);
  // Entering the same key again neither writes it nor counts, so the channel's revision can stay
  // too.
  if (stored === key) return key_revision;
  await channels.storeKey(id, key);
  return key_revision + 1;
}

function hasSameContent(channel: ImageProfile, saved: ImageProfile): boolean {
  // Both fields get fixed values on either side. Otherwise the new channel, which has neither yet,
  // would differ from the saved one each time.
  const content = (profile: ImageProfile) => canonicalDigest({ ...profile, revision: 0, saved_at: '' });
  return content(channel) === content(saved);
}
