/*
 * Kills a host program with SIGKILL and checks that its browser ends too. The host runs in a
 * second Node process on a fresh profile, and prints a line once it has drawn a picture, which
 * shows that the browser works.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

const HOST = `
  import { openDesktop } from ${JSON.stringify(new URL('./index.ts', import.meta.url).href)};
  const desktop = openDesktop({ profile: process.argv[1], title: 'Vendara', background: '#060f1d' });
  const script = "() => ({ picture: Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).toDataURL() })";
  await desktop.draw({ width: 1, height: 1, script, argument: null });
  console.log('up');
`;

/** The command lines of the processes that use the profile. */
function processesOf(profile: string): string[] {
  return readdirSync('/proc').flatMap(name => {
    try {
      // The equals sign finds switches that carry the profile. The host gets the path as a bare
      // argument, so it isn't counted.
      const line = /^\d+$/.test(name) ? readFileSync(`/proc/${name}/cmdline`, 'utf8') : '';
      return line.includes(`=${profile}`) ? line : [];
    } catch {
      return [];
    }
  });
}

test('the browser ends with its host, even when the host is killed', {
  skip: process.platform !== 'linux' && 'Only Linux lists processes in files',
}, async () => {
  const profile = mkdtempSync(join(tmpdir(), 'vendara-'));
  const host = spawn(process.execPath, ['--input-type=module', '-e', HOST, profile], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(host.stdout, 'data');
  // Counted before the kill but checked after it, so that a failed check leaves no host running.
  const working = processesOf(profile).length;
  host.kill('SIGKILL');
  assert.notEqual(working, 0);
  // Waits about 5 seconds at most: 100 times 50 ms.
  for (let tries = 0; tries < 100 && processesOf(profile).length > 0; tries++) await sleep(50);
  assert.deepEqual(processesOf(profile), []);
  rmSync(profile, { recursive: true });
});
