/*
 * Ends other processes in the middle of their work and then examines what they left on disk. The
 * first test kills a client at random moments, over and over on the same root. The other two send
 * a function's text to a new process, which replaces file functions of Node so that it exits at a
 * chosen step. Afterwards this process opens the same root, and repeats the work or checks the
 * stored data.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { testRoot } from '../../sidecar/test-process.ts';
import { openJobStore } from './job-store.ts';
import { deliver, sidecarRequests, startService } from './test-service.ts';

const CLIENT = fileURLToPath(new URL('test-client.ts', import.meta.url));
const RUNS = 8;
/** The exit code of a program that ends in the middle of its work. */
const INTERRUPTED = 7;

/**
 * The same job in every process, so each one finds the plan that the one before has left.
 */
const PRODUCT = 'a'.repeat(64);

/** A job has these states in this order. It ends in one of the last two. */
const STATES = ['creating', 'importing', 'editing', 'checked', 'executing', 'needs_reconcile', 'finished'];

test('a program that is killed at any moment loses no state that it has reported, and publishes nothing twice', async t => {
  const root = testRoot();
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  // The last state that was printed for each job. It is kept over all runs, so a later run must
  // not lose what an earlier one reported.
  const told = new Map<string, string>();

  for (let run = 1; run <= RUNS; run += 1) {
    const client = spawn(process.execPath, [CLIENT, root, `run${run}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let printed = '';
    client.stdout.setEncoding('utf8').on('data', text => {
      printed += text;
    });
    // Each run gets further than the one before, however slow this machine is.
    while (printed.split('\n').length <= 3 * run) await once(client.stdout, 'data');
    // The random pause lets the kill hit a different point of the work each time.
    await pause(Math.random() * 100);
    client.kill('SIGKILL');
    // "close" comes after the output has ended, so `printed` is complete from here on.
    await once(client, 'close');

    // The kill may cut off the last line, so only text before the last line break counts:
    // "a\nb\nc" gives "a" and "b". The loop above has waited for at least three line breaks in the
    // first run and 24 in the eighth, so there is always one.
    const lines = printed.slice(0, printed.lastIndexOf('\n')).split('\n');
    for (const { id, state } of lines.map(line => JSON.parse(line))) told.set(id, state);
    const store = await openJobStore(join(root, 'runtime/sop-api/jobs.json'));
    for (const [id, state] of told) {
      // A lost job gives an empty state, whose index is -1, so the comparison below fails. A later
      // state than the reported one is fine, because the client may have stored it just before the
      // kill.
      const stored = store.read(id)?.state ?? '';
      assert.ok(STATES.indexOf(stored) >= STATES.indexOf(state), `${id} was ${state} and is ${stored}`);
    }
  }

  const steps: [type: string, key: string][] = [
    ['builder.sop_commit', 'id'],
    ['builder.authorize', 'id'],
    ['tasks.run', 'product_code'],
  ];
  for (const [type, key] of steps) {
    const sent = sidecarRequests(root, type).map(payload => payload[key]);
    // An empty list would have no duplicates either, so the next check means something only when
    // enough was sent.
    assert.ok(sent.length > 10, `${type} was sent ${sent.length} times`);
    assert.equal(new Set(sent).size, sent.length, `${type} was sent twice for one listing`);
  }
});

test('a manifest import that is interrupted after its images are copied can be repeated', async t => {
  const root = testRoot();
  // The script has no file of its own from which a relative path could be resolved, so it gets the
  // full URL of the module.
  const parameters = [root, import.meta.resolve('./test-service.ts'), INTERRUPTED];
  const script = `(${importAndDie})(${JSON.stringify(parameters)})`;
  const program = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  // This exit code shows that the process ended at the chosen step and not through some other
  // error.
  assert.deepEqual(await once(program, 'close'), [INTERRUPTED, null]);

  const { service, invoke, end } = await startService(root);
  t.after(async () => {
    await end();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });
  // The same request as in the process that ended. It must get past the images that are already
  // there and reach the editing state.
  const job = await service.prepare('manifest', {
    collect: async materials => void deliver({ materials_directory: materials }),
    async fill({ materials_directory: folder = '' }, { id }) {
      await invoke('builder.import_folder', { id, folder });
    },
  });
  assert.deepEqual([job.state, job.assets?.length], ['editing', 4]);
});

test('a program that is killed while it stores a plan leaves the old one or the new one, whole', async t => {
  const root = testRoot();
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  const stored: string[] = [];
  // Each round lets the process get one step further. The loop ends when the process has stored
  // its plan before reaching the given step, and exits with 0.
  for (let step = 1; ; step += 1) {
    const parameters = [root, import.meta.resolve('./test-service.ts'), INTERRUPTED, PRODUCT, step];
    const script = `(${planAndDie})(${JSON.stringify(parameters)})`;
    const program = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
    const [code] = await once(program, 'close');
    assert.ok([0, INTERRUPTED].includes(code));

    const { service, end } = await startService(root);
    const { name = '', operation_plan } = service.get(PRODUCT).preparation ?? {};
    // `name` and the images were saved together, so all image IDs must equal it. A mixture of two
    // plans would give another set.
    assert.deepEqual(new Set(operation_plan?.adopted?.images?.map(({ id }) => id)), new Set([name]));
    // After a restart, exactly one part is left, whatever the step at which the process ended.
    assert.equal(readdirSync(join(root, 'runtime/sop-api/parts')).length, 1);
    await service.close();
    await end();
    stored.push(name);
    if (code === 0) break;
  }
  // The first run has stored the first plan before it ended.
  const last = `${stored.length}`;
  // Each round adds one name, so the length is also the number of the last round, whose plan must
  // be stored. The "0" shows that at least one interruption left the old plan in place.
  assert.ok(stored.includes('0') && stored.at(-1) === last, stored.join(', '));
});

/**
 * Runs in another process, too, and changes a product's plan. The process ends before it takes this step on files, or when
 * the plan is stored.
 */
async function planAndDie([root, module, exitCode, id, last]: [string, string, number, string, number]) {
  const { default: fs } = await import('node:fs/promises');
  const { syncBuiltinESMExports } = await import('node:module');
  const { startService }: typeof import('./test-service.ts') = await import(module);
  const { service } = await startService(root);
  const store = (name: string) =>
    service.inTurn(id, save => {
      // Every image carries the name of its plan, so the test can tell which plan each one belongs
      // to.
      const images = Array.from({ length: 5000 }, () => ({
        id: name,
        type: 'main',
        purpose: '展示收纳空间',
      }));
      const preparation = { name, operation_plan: { adopted: { images: images as never } } };
      return save({ id, external_request_id: 'plan', state: 'editing', preparation });
    });
  // This happens before the functions are replaced, so its steps on files aren't counted.
  if (last === 1) await store('0');

  let step = 0;
  for (const name of ['open', 'rename'] as const) {
    const work = fs[name] as (...parameters: unknown[]) => Promise<never>;
    fs[name] = (...parameters: unknown[]) => {
      step += 1;
      // Exits before the call, so with 1 the first file isn't even opened. Both functions share
      // one count.
      if (step === last) process.exit(exitCode);
      return work(...parameters);
    };
  }
  // Without this, modules that have imported `open` or `rename` by name would go on using the
  // original functions.
  syncBuiltinESMExports();
  await store(`${last}`);
  // Exits with 0, which tells the test that the whole plan was stored.
  process.exit();
}

/** Runs in another process, which gets only the text of this function. The process ends when the images are copied. */
async function importAndDie([root, module, exitCode]: [string, string, number]) {
  const { default: fs } = await import('node:fs/promises');
  const { syncBuiltinESMExports } = await import('node:module');
  const { rename } = fs;
  fs.rename = async (from, to) => {
    // The rename is done first, so the images are in their final place, but the job can't record
    // anything after it.
    await rename(from, to);
    if (String(from).endsWith('.new')) process.exit(exitCode);
  };
  syncBuiltinESMExports();
  const { startService, deliver }: typeof import('./test-service.ts') = await import(module);
  const { service } = await startService(root);
  await service.prepare('manifest', {
    collect: async materials => void deliver({ materials_directory: materials }),
    fill: async () => {},
  });
}
