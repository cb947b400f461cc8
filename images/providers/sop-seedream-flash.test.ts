/*
 * Checks the pure functions of the Seedream Flash adapter on small literal inputs, with no request
 * sent. The tests follow an image's path: the wanted size is settled, the request body is built
 * around it, and the service's answer is read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildBody, capability, parseResponse, sizeFor, type WantedSize } from './sop-seedream-flash.ts';

test('every wanted size becomes one that the service takes', () => {
  // A width and height outside the limits are scaled until the longer side is 2048: 750x1000 times
  // 2.048 gives 1536x2048. 1x20 would become 102x2048, still too narrow, so it ends as 2K.
  const cases: [WantedSize, string][] = [
    [{ size: '1.5K' }, '1.5K'],
    [{ size: '2048x2257' }, '2048x2257'],
    [{ width: 1280, height: 720 }, '1280x720'],
    [{ width: 750, height: 1000 }, '1536x2048'],
    [{ width: 4000, height: 3000 }, '2048x1536'],
    [{ width: 1, height: 20 }, '2K'],
    [{ width: 800 }, '2K'],
    [{}, '2K'],
  ];
  for (const [slot, size] of cases) assert.equal(sizeFor(slot), size, JSON.stringify(slot));
  // A size given as text is refused, never scaled. 2048x2258 is one row more than the largest size
  // accepted above.
  for (const size of ['3K', '2048x2258', '0100x2048', '0x100', '4000x200'])
    assert.throws(() => sizeFor({ size }), /尺寸/, size);
});

test('the model gets one photo as it is and several as a list, and no other model is asked', () => {
  const profile = { protocol: 'ark_seedream_5_flash', model: capability.model_alias };
  const { model, prompt, image } = buildBody({ profile, prompt: ' 白底图\n', images: ['a'] });
  assert.deepEqual([model, prompt, image], [capability.model_id, '白底图', 'a']);
  assert.deepEqual(buildBody({ prompt: '白底图', images: ['a', 'b'] }).image, ['a', 'b']);
  assert.equal('image' in buildBody({ prompt: '白底图' }), false);
  assert.throws(() => buildBody({ prompt: '白底图', images: Array(11).fill('a') }), /最多接收10张参考图/);
  assert.throws(
    () => buildBody({ profile: { ...profile, model: 'another' }, prompt: '白底图' }),
    /未验证的model/,
  );
});

test('an answer is read only when each of its entries has an image', () => {
  const both = { url: 'https://a.example/1.png', b64_json: 'AA==' };
  // The address wins when an entry has both; an empty one gives way to the Base64 text.
  const { items, usage } = parseResponse({ data: [both, { url: '', b64_json: 'AA==' }] });
  assert.deepEqual(items, [
    { kind: 'url', value: both.url },
    { kind: 'b64_json', value: 'AA==' },
  ]);
  assert.equal(usage, null);
  // In the last answer, one entry without an image fails the whole answer.
  for (const answer of [undefined, { data: [] }, { data: [both, { error: {} }] }])
    assert.throws(() => parseResponse(answer), /没有/);
});
