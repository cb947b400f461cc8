import type { ImageProtocol } from '../../contract/images/capabilities.ts';
import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../contract/images/channels.ts';

/** The services for which a seller can have a channel. Other channels are from earlier versions. */
export const IMAGE_SERVICES = {
  ark_seedream_5_flash: '火山方舟 Seedream 5.0 Flash',
  jimeng46_cv: '即梦 4.6',
} satisfies Partial<Record<ImageProtocol, string>>;

export type ImageService = keyof typeof IMAGE_SERVICES;

/** What a select needs to know of a channel. */
export type ListedChannel = Pick<
  ImageChannel,
  'id' | 'name' | 'protocol' | 'model' | 'enabled' | 'has_key'
> & {
  /** The channel was chosen earlier and isn't supported any more. It is shown, but can't be chosen again. */
  __historical?: true;
};

export function isBuiltinImageProfile(profile: Pick<ImageChannel, 'id'> | null | undefined): boolean {
  return profile?.id === BUILTIN_IMAGE_PROFILE;
}

/** The seller's own channels with which images can be made. */
export function usableImageProfiles<P extends ListedChannel>(profiles: readonly P[] | null | undefined): P[] {
  return ownImageProfiles(profiles).filter(({ has_key }) => has_key);
}

/** The seller's own channels, also those that still need a key. */
export function ownImageProfiles<P extends ListedChannel>(profiles: readonly P[] | null | undefined): P[] {
  return (profiles ?? []).filter(profile => isSupported(profile) && !isBuiltinImageProfile(profile));
}

/** The usable channels, and the chosen one also when its kind is no longer supported. Nobody asks for it yet. */
export function imageProfileChoices<P extends ListedChannel>(
  profiles: readonly P[] | null | undefined,
  chosenId: string | null | undefined,
): P[] {
  const usable = usableImageProfiles(profiles);
  const chosen = profiles?.find(({ id }) => id === chosenId);
  if (!chosen || isSupported(chosen)) return usable;
  return [...usable, { ...chosen, __historical: true }];
}

function isSupported({ protocol }: Pick<ListedChannel, 'protocol'>): boolean {
  return Object.hasOwn(IMAGE_SERVICES, protocol);
}

/** The name that the seller has given to the channel. By it, they know whose key it uses. */
export function profileDisplayName(profile: Pick<ListedChannel, 'id' | 'name'>): string {
  return isBuiltinImageProfile(profile) ? '系统内置（由软件提供）' : profile.name;
}

export interface ImageProfileOption {
  value: string;
  label: string;
  disabled: boolean;
}

export function imageProfileOption(profile: ListedChannel): ImageProfileOption {
  const name = profileDisplayName(profile);
  const option = { value: profile.id, disabled: profile.enabled === false || profile.__historical === true };
  if (profile.__historical) return { ...option, label: `${name}（历史记录，只读）` };
  if (isBuiltinImageProfile(profile)) return { ...option, label: name };
  return { ...option, label: [name, profile.model].filter(Boolean).join(' · ') };
}
