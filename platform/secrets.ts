/*
 * Encrypts texts to bytes and back, in a way that the platform decides: through PowerShell on
 * Windows, elsewhere with AES-256-GCM and a key from a file. A value can be decrypted only in the
 * way it was encrypted. Values that can't be decrypted fail with the same message in both ways.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { runPowerShell } from './powershell.ts';
import { createdOnce } from './private-folder.ts';
import type { System } from './system.ts';

const FAILED = 'Windows当前用户凭据加解密失败';

const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/** Encrypts a text. Only the same user account can decrypt it. */
export async function encrypt(text: string, system: System = process): Promise<Buffer> {
  const bytes = Buffer.from(text);
  return system.platform === 'win32' ? protectedData('Protect', bytes, system) : encryptWithOwnKey(bytes);
}

export async function decrypt(bytes: Uint8Array, system: System = process): Promise<string> {
  const plain =
    system.platform === 'win32' ? protectedData('Unprotect', bytes, system) : decryptWithOwnKey(bytes);
  return (await plain).toString();
}

/** Uses the data protection of Windows. Without native code, only PowerShell can call it. */
function protectedData(
  operation: 'Protect' | 'Unprotect',
  bytes: Uint8Array,
  system: System,
): Promise<Buffer> {
  const scope = '[Security.Cryptography.DataProtectionScope]::CurrentUser';
  const script = `
    Add-Type -AssemblyName System.Security
    Answer ([Security.Cryptography.ProtectedData]::${operation}($sent, $null, ${scope}))`;
  return runPowerShell(script, bytes, { system, failure: FAILED });
}

async function encryptWithOwnKey(plain: Uint8Array): Promise<Buffer> {
  // GCM must not use a nonce twice with one key. So equal texts give different values.
  const nonce = randomBytes(NONCE_LENGTH);
  const cipher = createCipheriv('aes-256-gcm', await ownKey(), nonce);
  const content = [cipher.update(plain), cipher.final()];
  // The order is nonce, tag, content, and `decryptWithOwnKey` cuts at the same places. A text of 5
  // bytes gives 12 + 16 + 5 = 33.
  return Buffer.concat([nonce, cipher.getAuthTag(), ...content]);
}

async function decryptWithOwnKey(bytes: Uint8Array): Promise<Buffer> {
  // Stays outside the `try`, so that a problem with the key file keeps its own message.
  const key = await ownKey();
  try {
    const nonce = bytes.subarray(0, NONCE_LENGTH);
    const tag = bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH);
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_LENGTH });
    decipher.setAuthTag(tag);
    // `final` throws when the tag doesn't match, so changed content is never returned.
    return Buffer.concat([decipher.update(bytes.subarray(NONCE_LENGTH + TAG_LENGTH)), decipher.final()]);
  } catch (cause) {
    throw new Error(FAILED, { cause });
  }
}

async function ownKey(): Promise<Buffer> {
  const key = await createdOnce('secrets.key', () => randomBytes(KEY_LENGTH));
  if (key.length !== KEY_LENGTH) throw new Error('凭据密钥文件已损坏');
  return key;
}
