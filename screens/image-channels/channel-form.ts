import {
  type ImageChannel,
  type ImageProfileForm,
  isSeedream,
  singleImageChannel,
} from '../../contract/images/channels.ts';
import { ARK, JIMENG } from '../../contract/service-addresses.ts';
import { IMAGE_SERVICES, type ImageService } from '../kit/image-channels.ts';

/** What the seller enters for a channel. */
export interface ChannelForm extends Required<Omit<ImageProfileForm, 'protocol' | 'download_hosts'>> {
  protocol: ImageService;
  /** As the seller types them. */
  download_hosts: string;
}

/** What is right for nearly every seller. */
export const SERVICE_DEFAULTS = {
  ark_seedream_5_flash: { base_url: ARK.address, model: ARK.imagesModel, storage_region: '' },
  jimeng46_cv: { base_url: JIMENG.address, model: JIMENG.model, storage_region: 'cn-beijing' },
} satisfies Record<ImageService, Partial<ChannelForm>>;

const NO_SECRETS = {
  api_key: '',
  access_key_id: '',
  secret_access_key: '',
  storage_access_key_id: '',
  storage_secret_access_key: '',
};

/** The channel that stopped images are made with, and what they have stopped for. */
export interface StoppedChannel {
  id: string;
  /** Finished images lie there, and the seller hasn't allowed it yet. */
  download_host?: string;
}

/**
 * The channel of the images that have stopped. Else it is the one in use, or one that only lacks its key. Without any, it is a
 * new channel.
 */
export function openingForm(own: readonly ImageChannel[], stopped?: StoppedChannel): ChannelForm {
  const channel = own.find(({ id }) => id === stopped?.id);
  const current = channel ?? singleImageChannel(own) ?? own.findLast(isSeedream);
  if (!current) return newImageProfileForm(own);
  const form = formOf(current);
  const added = (channel && stopped?.download_host) ?? '';
  return { ...form, download_hosts: tidyHosts(`${form.download_hosts},${added}`) };
}

/** A new channel, for which only the key is missing. Its name tells it from the others. */
export function newImageProfileForm(
  own: readonly ImageChannel[],
  protocol: ImageService = 'ark_seedream_5_flash',
): ChannelForm {
  const names = own.map(({ name }) => name);
  let name: string = IMAGE_SERVICES[protocol];
  for (let count = 2; names.includes(name); count++) name = `${IMAGE_SERVICES[protocol]} ${count}`;
  return {
    id: crypto.randomUUID(),
    name,
    protocol,
    ...SERVICE_DEFAULTS[protocol],
    model_version: '',
    price_note: '',
    download_hosts: '',
    storage_bucket: '',
    ...NO_SECRETS,
  };
}

/** A stored channel. Its key never comes to the page. */
export function formOf(channel: ImageChannel): ChannelForm {
  const { id, name, base_url, model, model_version = '', price_note = '' } = channel;
  const { storage_bucket = '', storage_region = '' } = channel;
  return {
    id,
    name,
    base_url,
    model,
    model_version,
    price_note,
    storage_bucket,
    storage_region,
    protocol: channel.protocol as ImageService,
    download_hosts: tidyHosts((channel.download_hosts ?? []).join()),
    ...NO_SECRETS,
  };
}

/** What is sent. A key that was copied from a mail often has a blank at its end, or characters that nobody can see. */
export function toSave(form: ChannelForm): ImageProfileForm {
  const secrets = Object.keys(NO_SECRETS) as (keyof typeof NO_SECRETS)[];
  return {
    ...form,
    ...Object.fromEntries(secrets.map(secret => [secret, form[secret].replaceAll(/\p{Cf}/gu, '').trim()])),
    download_hosts: hostNames(form.download_hosts),
  };
}

/** Sellers also separate the host names with a Chinese comma or a blank. */
function hostNames(text: string): string[] {
  return text.split(/[,，;；、\s]+/).filter(Boolean);
}

export function tidyHosts(text: string): string {
  return hostNames(text).join(',');
}
