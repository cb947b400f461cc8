/*
 * Runs both simulators against throwaway project folders: the one that `create` gives for image
 * requests, and the file exchange of `createOneclick`. `project` prepares a folder with marker and
 * test image, which the first test then breaks piece by piece. The other tests send requests as a
 * caller would and look at the answer, the refusal or the log. For texts, the test itself also
 * plays the one who answers, so question and answer have to run at the same time.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { ARK } from '../../../contract/service-addresses.ts';
import { replaceFile } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { prepareImageSimulation } from '../../../scripts/image-simulation/index.ts';
import { buildBody } from '../sop-seedream-flash.ts';
import { create, createOneclick, endpoint, fixtureFile, logFile, markerFile } from './index.ts';

/**
 * Filled by `project` and emptied from disk once after all tests, also when one of them fails.
 */
const folders: string[] = [];
after(() => {
  for (const folder of folders) rmSync(folder, { recursive: true });
});

function project(): string {
  const root = mkdtempSync(join(tmpdir(), 'simulation-'));
  folders.push(root);
  prepareImageSimulation(root);
  return root;
}

const open = (root: string, enabled = true) => create({ root, enabled, imageDecoder: nativeImage });
const post = (body: unknown) => ({ method: 'POST', body: JSON.stringify(body) });
/**
 * The log ends with a line break. Without `trim`, the last piece would be empty and `JSON.parse`
 * would throw.
 */
const lines = (file: string) =>
  readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));

test('without the test mode or its image there is no simulation, and without the switch no simulator', async () => {
  const root = project();
  // Without the switch, both return before they look at the marker or the image, so the state of
  // the folder doesn't matter here.
  assert.equal(await open(root, false), undefined);
  assert.equal(await createOneclick({ root }), undefined);
  // `create` checks the marker, then that the image exists, then that it can be decoded. The test
  // breaks them in the opposite order, because an earlier fault would hide the message of a later
  // one.
  await replaceFile(fixtureFile(root), 'not an image');
  await assert.rejects(open(root), /测试图片已损坏/);
  rmSync(fixtureFile(root));
  await assert.rejects(open(root), /图片模拟服务缺少测试图片fixture/);
  // A marker that isn't valid JSON counts as no marker: `isTestMode` turns the failed reading into
  // `false`.
  writeFileSync(markerFile(root), '{');
  await assert.rejects(open(root), /图片模拟服务需要marketing-test-mode.json/);
  await assert.rejects(createOneclick({ root, enabled: true }), /需要marketing-test-mode.json/);
});

test('an image request gets the test image and is logged, and everything else is refused', async () => {
  const root = project();
  const simulator = await open(root);
  assert(simulator);
  const body = buildBody({ prompt: '白底图', images: ['data:image/png;base64,AA=='] });
  const answer = (await (await simulator(endpoint, post(body))).json()) as { data: { b64_json: string }[] };
  const { width, height } = await nativeImage.decode(Buffer.from(answer.data[0]?.b64_json ?? '', 'base64'));
  assert.deepEqual([width, height], [2048, 2048]);

  // Each entry spoils one thing in the request that was just accepted: query, host, method, kind
  // of answer, model, or the JSON itself.
  const refused: [string, object][] = [
    [`${endpoint}?a=1`, post(body)],
    ['https://elsewhere.example/api/v3/images/generations', post(body)],
    [endpoint, { ...post(body), method: 'GET' }],
    [endpoint, post({ ...body, response_format: 'b64_json' })],
    [endpoint, post({ ...body, model: 'another' })],
    [endpoint, { method: 'POST', body: '{' }],
  ];
  for (const [url, options] of refused)
    await assert.rejects(simulator(url, options), { failed_before_submit: true });
  // The log is written after all checks, so the six refused requests leave no line and only the
  // first one counts.
  assert.equal(lines(logFile(root)).length, 1);
});

test('one-click requests are answered with files that fit them', async () => {
  const root = project();
  // The time limit is short because the case without an answer below waits for all of it.
  const simulator = await createOneclick({ root, enabled: true, timeoutMs: 300 });
  assert(simulator);
  const { request, imageRequest, requestDir, responseDir } = simulator;
  const image = await imageRequest(
    ARK.address + ARK.imagesPath,
    post({ model: ARK.imagesProModel, image: ['a', 'b'] }),
  );
  // Nobody has written an answer, so the image comes at once. `input_images` is 2 because the
  // request names two images, 'a' and 'b'.
  assert.deepEqual(((await image.json()) as { usage: unknown }).usage, {
    generated_images: 1,
    input_images: 2,
  });
  // The image request has left its file too. `answer` takes the first file it finds, so it would
  // answer that one, and the text request would run into its time limit.
  for (const file of readdirSync(requestDir)) rmSync(join(requestDir, file));

  /** Answers the next text request like a person who looks into the folder. */
  async function answer(change: object): Promise<void> {
    // While a file is written, it has another ending.
    const next = () => readdirSync(requestDir).find(name => name.endsWith('.json'));
    let file = next();
    // The request file appears some time after `ask` is called, so this looks again every 10 ms.
    // The loop has no limit of its own.
    for (; !file; file = next()) await pause(10);
    const { request_id, body_sha256 } = JSON.parse(readFileSync(join(requestDir, file), 'utf8'));
    // Otherwise the next call could find this old file again and answer the wrong request.
    rmSync(join(requestDir, file));
    // `change` comes last, so it can replace a fitting field with a wrong one. With `{}`, the
    // answer fits.
    const content = { request_id, body_sha256, payload: { choices: [] }, ...change };
    await replaceFile(join(responseDir, file), JSON.stringify(content));
  }
  const ask = () =>
    request(ARK.address + ARK.chatPath, post({ model: ARK.chatModel, messages: [{ role: 'user' }] }));
  // `ask` only ends when its answer is there. Awaiting it before calling `answer` would end in the
  // timeout.
  const [answered] = await Promise.all([ask(), answer({})]);
  assert.deepEqual(await answered.json(), { choices: [] });
  // The expectation is attached before the answer is written, so the rejection already has a
  // handler when it comes.
  const strange = assert.rejects(ask(), /一键模拟响应身份不匹配/);
  await answer({ body_sha256: 'of another request' });
  await strange;
  await assert.rejects(ask(), /一键模拟文本响应超时/);
  // An empty fragment stays in the `href` of a URL, so even a lone `#` makes it another address.
  // The address is checked before the body, so `{}` is enough here.
  await assert.rejects(request(`${ARK.address}${ARK.chatPath}#`, post({})), /一键模拟服务拒绝未知URL/);
});
