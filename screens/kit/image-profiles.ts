const BUILTIN_PROFILE_ID = 'system-builtin-seedream';

const SUPPORTED_PROFILE_PROTOCOLS: readonly string[] = ['jimeng46_cv', 'ark_seedream_5_flash'];

const PROTOCOL_NAMES = new Map([
  ['ark_seedream_5_flash', '火山方舟 Seedream 5.0 Flash'],
  ['jimeng46_cv', '即梦 4.6'],
]);

/** An image channel, as an option of a select. */
export interface ImageProfile {
  id: string;
  protocol: string;
  name?: string;
  model?: string;
  /** False when no key is stored for the channel. */
  has_key?: boolean;
  /** False when the channel may not be chosen. */
  enabled?: boolean;
  /** The channel was chosen earlier and isn't supported any more. It is shown, but can't be chosen again. */
  __historical?: true;
}

export function isBuiltinImageProfile(profile: Pick<ImageProfile, 'id'> | null | undefined): boolean {
  return profile?.id === BUILTIN_PROFILE_ID;
}

/** The user's own channels with which images can be made. */
export function usableImageProfiles<P extends ImageProfile>(profiles: readonly P[] | null | undefined): P[] {
  if (!Array.isArray(profiles)) return [];
  return profiles.filter(
    (profile: P) => isSupported(profile) && !isBuiltinImageProfile(profile) && profile.has_key !== false,
  );
}

/** The usable channels, and the chosen one also when it is of a kind that is no longer supported. */
export function imageProfileChoices<P extends ImageProfile>(
  profiles: readonly P[] | null | undefined,
  chosenId: string | null | undefined,
): P[] {
  const usable = usableImageProfiles(profiles);
  const chosen = Array.isArray(profiles) ? profiles.find((profile: P) => profile.id === chosenId) : undefined;
  if (!chosen || isSupported(chosen)) return usable;
  return [...usable, { ...chosen, __historical: true }];
}

function isSupported(profile: ImageProfile): boolean {
  return SUPPORTED_PROFILE_PROTOCOLS.includes(profile.protocol);
}

export function profileDisplayName(profile: ImageProfile): string {
  if (isBuiltinImageProfile(profile)) return '系统内置（由软件提供）';
  return PROTOCOL_NAMES.get(profile.protocol) ?? (profile.name || profile.model || '图片通道');
}

export interface ImageProfileOption {
  value: string;
  label: string;
  disabled: boolean;
}

export function imageProfileOption(profile: ImageProfile): ImageProfileOption {
  const name = profileDisplayName(profile);
  const option = { value: profile.id, disabled: profile.enabled === false || profile.__historical === true };
  if (profile.__historical) return { ...option, label: `${name}（历史记录，只读）` };
  if (isBuiltinImageProfile(profile)) return { ...option, label: name };
  return { ...option, label: [name, profile.model].filter(Boolean).join(' · ') };
}
