/*
 * Runs one ordered set of images through a table of broken answers and counts what is sent for
 * each. The plan is first brought to where one image is missing, and its folder is copied. Each
 * case then queues its faults, runs the plan, closes and reopens the program, compares the stored
 * state and error, clears what is open and finishes the plan. The folder is put back before the
 * next case, so cases share the plan's starting point, while the request counters keep growing.
 */
import assert from 'node:assert/strict';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import type { ConnectorPlanView } from '../../contract/images/making.ts';
import { NO_COMPLETE_VERDICT, NO_VISION_MODEL } from '../../contract/images/reviews.ts';
import { MODEL_BUSY } from '../../contract/recognized-messages.ts';
import type { Rule } from '../../sidecar/protocol/script.ts';
import type { Answer, Service } from '../../tests/setup/image-service.ts';
import { openOrderedImages } from './test-images.ts';

const IMAGE_REVIEW = 'builder.sop_single_image_review';
const SET_REVIEW = 'builder.sop_image_review';
const FOREIGN = 'elsewhere.example';

/**
 * Answers are keyed by the service that gives them, and a promise makes the service answer late.
 * `check` is kept apart because it becomes a rule of the sidecar's script instead.
 */
type Broken = Partial<Record<Service, Answer | Promise<undefined>>> & { check?: Partial<Rule> };

/** What breaks, how the run ends, and what was sent in all: for the image, for its checks, and for those of the set. */
type Case = [
  name: string,
  broken: Broken,
  state: ConnectorPlanView['state'],
  error: RegExp,
  sent: [images: number, checks: number, sets: number],
];

const NONE = /^$/;
/**
 * Drawn while the module loads, since the table below needs the finished bytes.
 */
const square = await picture(1024, 1024);
const wide = await picture(300, 100);

/**
 * A plan that is paused goes on when the seller starts it again, any other only when they have settled what is open. `sent` is
 * counted after that.
 */
const CASES: Case[] = [
  ['a late answer', { images: pause(300, undefined) }, 'ready', NONE, [1, 1, 1]],
  ['a busy service', { images: { status: 429 } }, 'paused', /429/, [2, 1, 1]],
  ['a refused key', { images: { status: 401 } }, 'paused', /密钥/, [2, 1, 1]],
  ['a refused image', { images: { status: 400 } }, 'paused', /^第 5 张/, [2, 1, 1]],
  ['a broken service', { images: { status: 500 } }, 'uncertain', /结果未知/, [2, 1, 1]],
  ['a lost answer', { images: 'break-off' }, 'uncertain', /结果未知/, [2, 1, 1]],
  ['no picture', { images: answered() }, 'uncertain', /没有返回图片，可能已经扣费/, [2, 1, 1]],
  ['a broken picture', { images: answered({ b64_json: 'AAAA' }) }, 'manual_review', /无法解码/, [2, 1, 1]],
  ['two pictures', { images: answered(square, square) }, 'manual_review', /给出了 2 张/, [2, 1, 1]],
  ['wrong proportions', { images: answered(wide) }, 'manual_review', /比例/, [2, 1, 1]],
  [
    'a foreign host',
    { images: answered({ url: `https://${FOREIGN}/1.png` }), foreign: { body: bytesOf(square) } },
    'paused',
    /信任 elsewhere\.example/,
    [1, 1, 1],
  ],
  ['a broken download', { downloads: { body: 'no picture' } }, 'paused', /无法解码/, [1, 1, 1]],
  ['an endless download', { downloads: 'flood' }, 'paused', /过大/, [1, 1, 1]],
  ['a lost download', { downloads: 'break-off' }, 'paused', /下载失败/, [1, 1, 1]],

  ['a late check', { check: { do: 'late', delay_ms: 300 } }, 'ready', NONE, [1, 1, 1]],
  ['a check that is answered twice', { check: { do: 'double' } }, 'ready', NONE, [1, 1, 1]],
  ['a failed check', { check: { do: 'error' } }, 'uncertain', /^第 5 张/, [1, 2, 1]],
  ['a lost check', { check: { do: 'exit_after' } }, 'uncertain', /服务退出/, [1, 2, 1]],
  ['an odd verdict', { check: refusal(NO_COMPLETE_VERDICT) }, 'uncertain', /结论/, [1, 2, 1]],
  ['no verdict', { check: changed({ passed: null }) }, 'paused', /没有给出结论/, [1, 2, 1]],
  ['an empty answer', { check: { do: 'merge' } }, 'paused', /没有给出结论/, [1, 2, 1]],
  ['half a verdict', { check: changed({ observed: null }) }, 'paused', /没有给出结论/, [1, 2, 1]],
  ['no model', { check: refusal(NO_VISION_MODEL) }, 'paused', /可看图模型/, [1, 2, 1]],
  ['a busy model', { check: refusal(MODEL_BUSY) }, 'ready', NONE, [1, 2, 1]],
  ['a bad image', { check: changed({ passed: false }) }, 'ready', NONE, [2, 2, 1]],
  ['a failed check of the set', { check: { type: SET_REVIEW, do: 'error' } }, 'uncertain', /./, [1, 1, 2]],
  [
    'no verdict on the set',
    { check: { type: SET_REVIEW, ...changed({ observed: null }) } },
    'paused',
    /没有给出结论/,
    [1, 1, 2],
  ],
  [
    'half a verdict on the set',
    { check: { type: SET_REVIEW, ...changed({ anchor_verified: null }) } },
    'paused',
    /没有给出结论/,
    [1, 1, 2],
  ],
];

test('whatever a service answers, no image and no check is paid twice', async t => {
  const { images, open, wish, finish, root, sent, script, channels, settle } = await openOrderedImages(t);
  const [files, copy] = [join(root, 'runtime/image-connector'), join(root, 'copy')];
  // These are totals since the test began, so a case has to subtract what was there before it. A
  // bad image gives [2, 2, 1]: it is drawn, fails its check, is drawn and checked again, and then
  // the set is checked once.
  const countSent = () => [images.requests.images.length, sent(IMAGE_REVIEW), sent(SET_REVIEW)];

  // In each case, only the last image isn't there yet.
  let suites = open();
  const planned = await suites.plan(wish);
  // An `undefined` in the queue leaves the service's usual good answer. With five images, four of
  // them come and the fifth is refused with 400, which stops only that image.
  images.next('images', ...Array(planned.total - 1).fill(undefined), { status: 400 });
  assert.equal((await finish(suites, planned)).remaining, 1);
  await suites.close();
  cpSync(files, copy, { recursive: true });

  for (const [name, { check, ...answers }, state, error, expected] of CASES) {
    const earlier = countSent();
    for (const [service, answer] of Object.entries(answers)) images.next(service as Service, answer);
    // The fields of `check` come last, so a case can turn the rule on the check of the set by
    // giving its own `type`.
    script({ rules: check ? [{ type: IMAGE_REVIEW, do: '', ...check }] : [] });
    suites = open();
    await finish(suites, planned);
    await suites.close();

    // The next start of the program finds the same.
    suites = open();
    // Read after reopening, so state and error come from what was stored and not from the memory
    // of the run.
    const plan = await suites.stopped(planned.id);
    assert.equal(plan.state, state, `${name}: ${plan.error}`);
    assert.match(plan.error, error, name);
    if (state === 'uncertain') await assert.rejects(finish(suites, plan), /结果未知/, name);
    // Another run would pay for nothing.
    if (state === 'manual_review') await assert.rejects(finish(suites, plan), /人工/, name);
    // Each paused case gets this host on all channels, but only the foreign one needs it: its
    // picture is then downloaded from the answer already paid for, which keeps its count of images
    // at 1.
    if (state === 'paused')
      await channels.change(async all => all.map(channel => ({ ...channel, download_hosts: [FOREIGN] })));
    // A sidecar that has ended doesn't know that its rule was used.
    script({ rules: [] });
    const next = ['uncertain', 'manual_review'].includes(state) ? await settle(suites, plan) : plan;
    // Plans that were ready are run again too. Their expected counts stay the same, so finishing a
    // finished plan must send nothing.
    assert.equal((await finish(suites, next)).state, 'ready', name);
    assert.deepEqual(
      countSent().map((count, kind) => count - (earlier[kind] ?? 0)),
      expected,
      name,
    );

    await suites.close();
    // Copying alone would leave behind files that the case has added. The program is closed first,
    // so nothing it has open works on the folder meanwhile.
    rmSync(files, { recursive: true });
    cpSync(copy, files, { recursive: true });
  }
});

/**
 * The result has the form of one entry in a service's `data`, so it can be passed to `answered` as
 * it is.
 */
async function picture(width: number, height: number): Promise<{ b64_json: string }> {
  const drawn = sharp({ create: { width, height, channels: 3, background: '#888' } });
  return { b64_json: (await drawn.png().toBuffer()).toString('base64') };
}

function bytesOf({ b64_json }: { b64_json: string }): Buffer {
  return Buffer.from(b64_json, 'base64');
}

/**
 * Called without arguments it gives an empty `data`, an answer that succeeds but holds no picture.
 */
function answered(...data: object[]): Answer {
  return { body: { data } };
}

function refusal(message: string): Partial<Rule> {
  return { do: 'error', message };
}

/**
 * Merges single fields into the verdict, so `{ observed: null }` spoils one field and leaves the
 * others as they were.
 */
function changed(result: object): Partial<Rule> {
  return { do: 'merge', result };
}
