/*
 * Checks that images are neither paid twice nor given up when the program or its sidecar is
 * killed, or when the key or the quota runs out. A local image service records each request, so
 * the number of requests stands for what was paid. beginRound creates a round and starts its
 * images, and its ended function polls until no image is open any more. holdUp stops the images
 * under way at a chosen point, where the first test then kills a process. Both tests share the
 * service, the product and the project folder, so the second one counts from the requests that are
 * already there.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { IMAGES_OF_LINK } from '../contract/limits.ts';
import type { RoundActions, RoundAnswer, RoundContent } from '../contract/rounds/actions.ts';
import { slotState, type WorkState } from '../contract/rounds/state.ts';
import type { Provisioning } from '../images/providers/builtin-image-provider/provisioning.ts';
import type { Rule } from '../sidecar/protocol/script.ts';
import { writeScript } from '../sidecar/test-process.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { type ImageService, openImageService, type Service } from './setup/image-service.ts';
import { listProduct } from './setup/listed-product.ts';
import { openProgram, projectFolder } from './setup/program.ts';
import { openSeparately, type SeparateProgram } from './setup/second-process.ts';

const LINKS = 3;
const IMAGES = LINKS * IMAGES_OF_LINK;
/** How many images are made at the same time. */
const AT_ONCE = 3;
/** When the service was too busy, an image is asked for again after this time. */
const REPEAT_MS = 30_000;
/**
 * The module is loaded into the program with --import, which accepts a file URL.
 */
const CLOCK = new URL('../sidecar/rounds/test-clock.ts', import.meta.url).href;

let service: ImageService;
let product: string;
const root = projectFolder();
const KEYS = join(root, 'keys.json');
// This is set while the module loads, before a test opens a program that could read it.
process.env.VENDARA_PROVISIONING_FILE = KEYS;

before(async () => {
  service = await openImageService();
  const photo = await testPhoto('照片.png', { shade: 90 });
  product = await listProduct(root, {
    title: '玻璃保鲜盒',
    stores: ['recstore01'],
    skus: [{ code: 'A1', value1: '蓝色', value2: '', price: 19.9, stock: 10 }],
    photos: [{ name: '照片.png', bytes: Buffer.from(photo.data, 'base64') }],
  });
  supply({ api_key: 'built-in-key' });
});
after(async () => {
  await service.close();
  // Removing the folder is retried, because files can stay busy for a moment after a process has
  // ended.
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/** What the operator supplies for the built-in channel. */
function supply(keys: Provisioning): void {
  // The file is replaced as a whole, so supply({}) takes away both the key and the limit.
  writeFileSync(KEYS, JSON.stringify(keys));
}

/** A round in which everything begins at once. */
async function beginRound(program: () => Pick<SeparateProgram, 'invoke'>, link_count: number) {
  // The program is looked up for each request, because the first test opens a new one after a
  // kill. A fixed reference would go on talking to the dead one.
  const send = <A extends keyof RoundActions>(action: A, content: RoundContent<A>) =>
    program().invoke('tasks.multi_link', { action, ...content }) as Promise<RoundAnswer<A>>;
  const stores = { parent_record_id: product, store_record_ids: ['recstore01'] };
  // A fresh request key keeps this round apart from others made of the same product.
  const { plan_id } = await send('v2_create', { ...stores, link_count, request_key: randomUUID() });
  const places = async () => {
    const { state } = await send('v2_state', { plan_id });
    return Object.entries(state.images.links).flatMap(([link_id, { slots }]) =>
      slots.map(slot => ({ plan_id, link_id, slot_id: slot.slot_id, state: slotState(slot), slot })),
    );
  };
  await send('v2_generate', { plan_id });
  return {
    plan_id,
    send,
    /** The places of the images, once no image is to come any more. */
    async ended() {
      // Failed and lost images count as ended too, so callers have to look at the states. The loop
      // has no limit of its own.
      for (;;) {
        const all = await places();
        if (!all.some(({ state }) => OPEN.includes(state))) return all;
        await pause(100);
      }
    },
  };
}

/**
 * An image in one of these states can still change without anybody asking for it.
 */
const OPEN: WorkState[] = ['waiting', 'generating', 'querying'];

/** What is killed while images are made, and when. */
interface Case {
  killed: 'program' | 'sidecar';
  /** Where all images under way are held up: a line that the sidecar doesn't answer, or a request that a service doesn't. */
  at: Partial<Rule> | Service;
}

/**
 * Held up here, an image hasn't been requested yet, so it can be sent after the kill without
 * paying twice.
 */
const ABOUT_TO_SEND = { action: 'v2_provider_progress', match: { 'progress.type': 'submitting' } };
/**
 * By now the image has been made and paid, and only its result still has to be recorded.
 */
const RESULT = { action: 'v2_image_result' };

/**
 * Only the first case loses answers: its 3 requests have reached the service, which hangs. In the
 * others, the request is either still to be sent or its result can be fetched again.
 */
const CASES: Case[] = [
  { killed: 'program', at: 'images' },
  { killed: 'sidecar', at: ABOUT_TO_SEND },
  { killed: 'sidecar', at: RESULT },
  { killed: 'program', at: ABOUT_TO_SEND },
  { killed: 'program', at: 'downloads' },
  { killed: 'program', at: RESULT },
];

test('whatever is killed, each image is paid once, and all come but those whose answer was lost', async t => {
  const open = () => openSeparately(root, { ...service.environment, NODE_OPTIONS: `--import=${CLOCK}` });
  let program = await open();
  t.after(() => program.kill());
  // The very first request is turned away as too busy, so one image has to be asked for a second
  // time.
  service.next('images', { status: 429 });
  const { send, ended } = await beginRound(() => program, LINKS);
  await service.taken('images');
  for (const { killed, at } of CASES) {
    await holdUp(at);
    // The rule is withdrawn before the kill, so that what starts next isn't held up by it. After a
    // killed sidecar the program goes on by itself, while a killed program has to be opened again.
    writeScript(root, {});
    if (killed === 'sidecar') program.killSidecar();
    else {
      await program.kill();
      program = await open();
    }
  }

  // With the repeat time of 30 000 ms in this file, the postponed image comes without the test
  // waiting that long.
  writeFileSync(join(root, 'clock'), String(REPEAT_MS));
  const lost = (await ended()).filter(({ state }) => state !== 'completed');
  // These are the 3 requests that hung at the service in the first case. Nobody can tell whether
  // they were charged, so they aren't repeated automatically.
  assert.deepEqual(
    lost.map(({ state }) => state),
    Array(AT_ONCE).fill('not_found'),
  );
  // Each image has a prompt of its own, so a prompt that occurs twice means an image that was
  // asked for twice.
  const prompts = service.requests.images.map(({ body }) => Object(body).prompt);
  // Only the one that the service was too busy for is there twice.
  assert.deepEqual([prompts.length, new Set(prompts).size], [IMAGES + 1, IMAGES]);

  for (const { plan_id, link_id, slot_id } of lost) {
    const redraw = { plan_id, link_id, slot_id, operation: 'redraw' } as const;
    // A plain redraw is refused because the lost image may have been charged. Only with `again` is
    // a second payment accepted.
    await assert.rejects(send('v2_image', redraw), /可能已经收费/);
    await send('v2_image', { ...redraw, again: true });
  }
  assert.ok((await ended()).every(({ state }) => state === 'completed'));
  assert.equal(service.requests.images.length, prompts.length + AT_ONCE);
});

/** Lets the images under way get no further than here. Settles when they are there. */
async function holdUp(at: Case['at']): Promise<void> {
  if (typeof at === 'string') {
    service.next(at, ...Array(AT_ONCE).fill('hang'));
    // The number to wait for is a total: with 4 requests so far, it settles at the 7th.
    return void (await service.taken(at, service.requests[at].length + AT_ONCE));
  }
  const log = join(root, 'runtime/logs/sidecar-requests.jsonl');
  // Splitting gives one part more than there are matches. As both counts have this extra part,
  // their difference is right.
  const held = () => readFileSync(log, 'utf8').split('"do":"hang"').length;
  // The count is taken before the rule is written, or lines held up at once would be missed.
  const before = held();
  writeScript(root, { rules: [{ type: 'tasks.multi_link', do: 'hang', times: 0, ...at }] });
  while (held() < before + AT_ONCE) await pause(20);
}

test('without a key and without quota nothing is sent, and the images can be made later', async t => {
  const program = await openProgram(root);
  t.after(async () => {
    program.close();
    await program.ended;
  });
  // The service also holds the requests of the first test, so only what comes on top is counted as
  // made here.
  const paid = service.requests.images.length;
  supply({});
  const { plan_id, send, ended } = await beginRound(() => program.router, 1);
  /** How many images are there, and why the others aren't. */
  const outcome = async () => {
    const places = await ended();
    const errors = places.filter(({ state }) => state === 'failed').map(({ slot }) => slot.request.error);
    return { made: service.requests.images.length - paid, missing: errors.length, errors: errors.join('') };
  };
  const retry = () => send('v2_generate', { plan_id, link_id: 'link-1', component: 'images', retry: true });

  const keyless = await outcome();
  assert.partialDeepStrictEqual(keyless, { made: 0, missing: IMAGES_OF_LINK });
  // Each part starts at 系 and runs up to the next one, so the joined text only matches if all the
  // errors are about the key.
  assert.match(keyless.errors, /^(系统内置渠道没有密钥[^系]*)+$/);

  const quotaFile = join(root, 'runtime/image-connector/quota.json');
  const quota = JSON.parse(readFileSync(quotaFile, 'utf8'));
  // The limit is 4 above what is already reserved: with 20 reserved it would be 24, and exactly 4
  // more images go out.
  supply({ api_key: 'built-in-key', daily_limit: quota.reserved + 4 });
  await retry();
  const limited = await outcome();
  assert.partialDeepStrictEqual(limited, { made: 4, missing: IMAGES_OF_LINK - 4 });
  assert.match(limited.errors, /请明天再试/);

  // With another day in the file, the reserved number no longer counts against today's limit, and
  // the rest can be made.
  writeFileSync(quotaFile, JSON.stringify({ ...quota, day: '2026-01-01' }));
  await retry();
  // The count still runs from the start of this test, so the 4 images made before weren't made
  // again.
  assert.deepEqual(await outcome(), { made: IMAGES_OF_LINK, missing: 0, errors: '' });
});
