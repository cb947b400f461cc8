import { spawn } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { keptOnce } from './private-folder.ts';
import { type System, windowsTool } from './system.ts';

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
async function protectedData(
  operation: 'Protect' | 'Unprotect',
  bytes: Uint8Array,
  system: System,
): Promise<Buffer> {
  const powershell = windowsTool(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  if (!powershell) throw new Error(FAILED);

  // PowerShell may have read standard input for itself before the command runs; it then hands it on in $input.
  const command = [
    "$ErrorActionPreference='Stop'",
    'Add-Type -AssemblyName System.Security',
    "$v=[Convert]::FromBase64String((@($input) -join '')+[Console]::In.ReadToEnd())",
    '$e=$null',
    `$r=[Security.Cryptography.ProtectedData]::${operation}($v,$e,[Security.Cryptography.DataProtectionScope]::CurrentUser)`,
    '[Console]::Out.Write([Convert]::ToBase64String($r))',
  ].join('; ');
  const encoded = Buffer.from(bytes).toString('base64');
  const answer = await run(powershell, ['-NoProfile', '-NonInteractive', '-Command', command], encoded);
  return Buffer.from(answer.trim(), 'base64');
}

function run(program: string, args: string[], input: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { windowsHide: true });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', text => {
      output += text;
    });
    child.stderr.resume();
    child.on('error', reject);
    child.on('close', code => (code === 0 ? resolve(output) : reject(new Error(FAILED))));
    // A child that ends without reading breaks the pipe; its exit code tells the failure.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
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
