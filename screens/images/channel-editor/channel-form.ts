import type { ImageChannel, ImageProfileForm } from '../../../contract/image-profiles.ts';
import { ARK, JIMENG } from '../../../contract/services.ts';
import { IMAGE_SERVICES, type ImageService } from '../../kit/image-profiles.ts';

/** What the seller enters for a channel. */
export interface ChannelForm extends Required<Omit<ImageProfileForm, 'protocol' | 'download_hosts'>> {
  protocol: ImageService;
  /** As the seller has typed them. */
  download_hosts: string;
}

/** What is usually right for a service. */
const DEFAULTS = {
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

/** A new channel, for which only the key is missing. */
export function newImageProfileForm(): ChannelForm {
  return withService(
    {
      id: crypto.randomUUID(),
      name: '',
      protocol: 'ark_seedream_5_flash',
      base_url: '',
      model: '',
      model_version: '',
      price_note: '',
      download_hosts: '',
      storage_bucket: '',
      storage_region: '',
      ...NO_SECRETS,
    },
    'ark_seedream_5_flash',
  );
}

/** A stored channel. Its key never comes to the page. */
export function formOf(channel: ImageChannel): ChannelForm {
  const form = newImageProfileForm();
  return {
    ...form,
    id: channel.id,
    name: channel.name,
    protocol: channel.protocol as ImageService,
    base_url: channel.base_url,
    model: channel.model,
    model_version: channel.model_version ?? '',
    price_note: channel.price_note ?? '',
    download_hosts: (channel.download_hosts ?? []).join(', '),
    storage_bucket: channel.storage_bucket ?? '',
    storage_region: channel.storage_region ?? '',
  };
}

/** The form with the usual settings of a service. The typed keys were meant for another one, so they go. */
export function withService(form: ChannelForm, protocol: ImageService): ChannelForm {
  return { ...form, ...NO_SECRETS, ...DEFAULTS[protocol], protocol, name: IMAGE_SERVICES[protocol] };
}

/** The host names in a typed text. Sellers also separate them with a Chinese comma or a blank. */
export function hostNames(text: string): string[] {
  return text.split(/[,，;；、\s]+/).filter(Boolean);
}

/** What is saved. A copied key often has a blank at its end. */
export function toSave(form: ChannelForm): ImageProfileForm {
  const secrets = Object.keys(NO_SECRETS) as (keyof typeof NO_SECRETS)[];
  return {
    ...form,
    ...Object.fromEntries(secrets.map(secret => [secret, form[secret].trim()])),
    download_hosts: hostNames(form.download_hosts),
  };
}
