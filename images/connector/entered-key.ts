/*
 * Turns the key fields of a channel form into the one text to be stored, or refuses them. One
 * protocol has four fields, which are merged with the stored ones and become JSON, while the
 * others have a single key. Undefined tells the caller to keep what is there.
 */
import type { ImageProfile, ImageProfileForm } from '../../contract/images/channels.ts';
import { asText } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';
import type { ImageChannels } from '../channels/index.ts';
import { isKey } from '../channels/key-file.ts';
import { type JimengCredential, readCredential } from '../providers/sop-jimeng/index.ts';

const LONGEST_KEY = 16_000;
const LONGEST_JIMENG_KEY = 4000;
const WRONG_CHARACTERS = '不能有空格、换行或中文，请重新复制';

const JIMENG_KEYS = [
  'access_key_id',
  'secret_access_key',
  'storage_access_key_id',
  'storage_secret_access_key',
] as const;

/** The key text that a channel gets. Undefined when the stored one stays. */
export async function enteredKey(
  channels: ImageChannels,
  form: ImageProfileForm,
  saved?: ImageProfile,
): Promise<string | undefined> {
  const isOfService = saved?.protocol === form.protocol;
  if (form.protocol === 'jimeng46_cv') {
    // Stored keys count only while the protocol stays the same.
    const keepsKey = isOfService && channels.hasKey(saved);
    if (keepsKey && !JIMENG_KEYS.some(name => form[name])) return undefined;
    return jimengKey(form, keepsKey ? await storedKeys(channels, saved.id) : {});
  }
  const key = asText(form.api_key);
  // The stored key belongs to the former protocol, so an empty field can't mean to keep it.
  if (!key && saved && !isOfService) throw refuse('更换图片协议后，请填写新的密钥');
  if (key && !(isKey(key) && key.length <= LONGEST_KEY))
    throw refuse(`图片密钥格式错误：${WRONG_CHARACTERS}`);
  return key || undefined;
}

/** An empty field keeps what is stored. */
function jimengKey(form: ImageProfileForm, stored: Partial<JimengCredential>): string {
  // Merged field by field: a new secret alone goes together with the stored id.
  const keys = Object.fromEntries(
    JIMENG_KEYS.map(name => [name, asText(form[name]) || (stored[name] ?? '')]),
  );
  if (!keys.access_key_id || !keys.secret_access_key) throw refuse('请填写访问密钥ID和访问密钥');
  // True when exactly one of the two is filled in.
  if (!keys.storage_access_key_id !== !keys.storage_secret_access_key)
    throw refuse('独立存储AK和SK需要都填写，或者都留空');
  // The storage pair may be empty, so empty values pass here.
  if (!Object.values(keys).every(key => !key || (isKey(key) && key.length <= LONGEST_JIMENG_KEY)))
    throw refuse(`即梦或存储密钥格式无效：${WRONG_CHARACTERS}`);
  return JSON.stringify(keys);
}

/** What can't be read has to be entered again. */
async function storedKeys(channels: ImageChannels, id: string): Promise<Partial<JimengCredential>> {
  try {
    // Any failure ends as no stored keys, and `jimengKey` then refuses unless both access keys
    // were entered.
    return readCredential((await channels.readKey(id)) ?? '');
  } catch {
    return {};
  }
}
