import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { testRoot } from '../../sidecar/test-process.ts';
import { openJobStore } from './job-store.ts';
import { deliver, sidecarRequests, startService } from './test-service.ts';

const CLIENT = fileURLToPath(new URL('test-client.ts', import.meta.url));
const TOLD = 120;

/** A job never goes back on this road; the last two are its ends. */
const ROAD = ['creating', 'importing', 'editing', 'checked', 'executing', 'needs_reconcile', 'finished'];

test('a host that is killed at any moment forgets nothing it has said, and publishes nothing twice', async t => {
  const root = testRoot();
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  const told = new Map<string, string>();
  let changes = 0;

  for (let run = 1; changes < TOLD; run += 1) {
    const client = spawn(process.execPath, [CLIENT, root, `run${run}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let said = '';
    client.stdout.setEncoding('utf8').on('data', text => {
      said += text;
    });
    await once(client.stdout, 'data');
    await pause(Math.random() * 1_500);
    client.kill('SIGKILL');
    await once(client, 'close');

    const lines = said.slice(0, said.lastIndexOf('\n')).split('\n');
    for (const { id, state } of lines.map(line => JSON.parse(line))) told.set(id, state);
    changes += lines.length;
    const store = await openJobStore(join(root, 'runtime/sop-api/jobs.json'));
    for (const [id, state] of told) {
      const stored = store.read(id)?.state ?? '';
      assert.ok(ROAD.indexOf(stored) >= ROAD.indexOf(state), `${id} was ${state} and is ${stored}`);
    }
  }

  const steps: [type: string, key: string][] = [
    ['builder.sop_commit', 'id'],
    ['builder.authorize', 'id'],
    ['tasks.run', 'product_code'],
  ];
  for (const [type, key] of steps) {
    const sent = sidecarRequests(root, type).map(payload => payload[key]);
    assert.ok(sent.length > 10, `${type} was sent ${sent.length} times`);
    assert.equal(new Set(sent).size, sent.length, `${type} was sent twice for one listing`);
  }
});

test('a manifest import that is cut off once its images are copied can be repeated', async t => {
  const root = testRoot();
  const script = `(${importAndDie})(${JSON.stringify([root, import.meta.resolve('./test-service.ts')])})`;
  const program = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  assert.deepEqual(await once(program, 'close'), [null, 'SIGKILL']);

  const { service, invoke, end } = await startService(root);
  t.after(async () => {
    await end();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });
  const job = await service.prepare('manifest', {
    collect: async materials => void deliver({ materials_directory: materials }),
    async fill({ materials_directory: folder = '' }, { id }) {
      await invoke('builder.import_folder', { id, folder });
    },
  });
  assert.deepEqual([job.state, job.assets?.length], ['editing', 4]);
});

/** Runs in a process of its own, from its text: it is killed as soon as the images are in their place. */
async function importAndDie([root, module]: [string, string]) {
  const { default: fs } = await import('node:fs/promises');
  const { syncBuiltinESMExports } = await import('node:module');
  const { rename } = fs;
  fs.rename = async (from, to) => {
    await rename(from, to);
    if (String(from).endsWith('.new')) process.kill(process.pid, 'SIGKILL');
  };
  syncBuiltinESMExports();
  const { startService, deliver }: typeof import('./test-service.ts') = await import(module);
  const { service } = await startService(root);
  await service.prepare('manifest', {
    collect: async materials => void deliver({ materials_directory: materials }),
    fill: async () => {},
  });
}
