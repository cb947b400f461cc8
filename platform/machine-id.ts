/*
 * Asks `reg.exe` for the id on Windows. Elsewhere it takes the first system file that holds a
 * well-formed id, and without one a random UUID that `createdOnce` provides. A failure on either
 * way reaches the caller as one error with the platform's message and the cause.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { createdOnce } from './private-folder.ts';
import { type System, windowsTool } from './system.ts';

const IDENTITY_KEY = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
const IDENTITY_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id'];

/** An id of this computer. It stays the same until the system is installed again. The signal ends a read that hangs. */
export async function readMachineId(signal: AbortSignal, system: System = process): Promise<string> {
  const windows = system.platform === 'win32';
  try {
    return await (windows ? registryId(signal, system) : fileId(signal));
  } catch (cause) {
    throw new Error(windows ? '无法读取Windows机器标识' : '无法读取本机标识', { cause });
  }
}

async function registryId(signal: AbortSignal, system: System): Promise<string> {
  const reg = windowsTool(system, 'reg.exe');
  if (!reg) throw new Error('SystemRoot is not set');
  // `/reg:64` names the 64-bit view of the registry, so the answer doesn't depend on whether a
  // 32-bit tool is asking.
  const query = ['query', IDENTITY_KEY, '/v', 'MachineGuid', '/reg:64'];
  const { stdout } = await promisify(execFile)(reg, query, {
    signal,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  const id = /MachineGuid\s+REG_SZ\s+([\da-f-]{36})\s*$/im.exec(stdout)?.[1];
  if (!id) throw new Error('The registry holds no MachineGuid');
  return id;
}

async function fileId(signal: AbortSignal): Promise<string> {
  for (const file of IDENTITY_FILES) {
    // A file that can't be read counts as empty, and the next one is tried. This also swallows an
    // abort, so the signal is checked again before an id is made up.
    const id = await readFile(file, { encoding: 'utf8', signal }).catch(() => '');
    if (/^[\da-f]{32}\n?$/.test(id)) return id.trim();
  }
  signal.throwIfAborted();
  return (await createdOnce('machine-id', () => Buffer.from(randomUUID()))).toString();
}
