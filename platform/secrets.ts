import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { keptOnce } from './private-folder.ts';
import type { System } from './system.ts';
import { runWindowsScript } from './windows-script.ts';

const FAILED = 'Windows当前用户凭据加解密失败';

const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/** Protects a text for the user who runs the program; nobody else's account turns it back. */
export async function encrypt(text: string, system: System = process): Promise<Buffer> {
  const bytes = Buffer.from(text);
  return system.platform === 'win32' ? protectedData('Protect', bytes, system) : seal(bytes);
}

export async function decrypt(bytes: Uint8Array, system: System = process): Promise<string> {
  const plain = system.platform === 'win32' ? protectedData('Unprotect', bytes, system) : unseal(bytes);
  return (await plain).toString();
}

/** Calls the data-protection interface of Windows, which only its own PowerShell reaches without native code. */
function protectedData(
  operation: 'Protect' | 'Unprotect',
  bytes: Uint8Array,
  system: System,
): Promise<Buffer> {
  const scope = '[Security.Cryptography.DataProtectionScope]::CurrentUser';
  const script = `
    Add-Type -AssemblyName System.Security
    Answer ([Security.Cryptography.ProtectedData]::${operation}($sent, $null, ${scope}))`;
  return runWindowsScript(script, bytes, { system, failure: FAILED });
}

async function seal(plain: Uint8Array): Promise<Buffer> {
  const nonce = randomBytes(NONCE_LENGTH);
  const cipher = createCipheriv('aes-256-gcm', await ownKey(), nonce);
  const content = [cipher.update(plain), cipher.final()];
  return Buffer.concat([nonce, cipher.getAuthTag(), ...content]);
}

async function unseal(bytes: Uint8Array): Promise<Buffer> {
  const key = await ownKey();
  try {
    const nonce = bytes.subarray(0, NONCE_LENGTH);
    const tag = bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH);
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_LENGTH });
    decipher.setAuthTag(tag);
    return Buffer.concat([decipher.update(bytes.subarray(NONCE_LENGTH + TAG_LENGTH)), decipher.final()]);
  } catch (cause) {
    throw new Error(FAILED, { cause });
  }
}

async function ownKey(): Promise<Buffer> {
  const key = await keptOnce('secrets.key', () => randomBytes(KEY_LENGTH));
  if (key.length !== KEY_LENGTH) throw new Error('凭据密钥文件已损坏');
  return key;
}
