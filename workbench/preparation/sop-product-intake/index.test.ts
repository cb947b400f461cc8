import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync, utimesSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type {
  IntakeReceipt,
  IntakeRequest,
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../../../contract/products/photo-recognition.ts';
import { testPhoto } from '../files/test-photos.ts';
import { ANSWER_LIMIT_MS } from './ask-model.ts';
import { create, verifyEntryReceipt } from './index.ts';
import { normalizedInput } from './request.ts';

type Photo = IntakeRequest['images'][number];

/**
 * These photos are shared by the tests, so a test that needs a variant spreads a copy or makes a
 * new photo rather than changing one. The extensions matter, because content that doesn't fit the
 * name is refused.
 */
const [first, second, third] = await Promise.all([
  testPhoto('1.png', { shade: 1 }),
  testPhoto('2.jpg', { shade: 2 }),
  testPhoto('3.webp', { shade: 3 }),
]);

/**
 * Spread beneath a given answer, so an answer can replace a part, such as `request_records`. The
 * known cost of 0.25 is what the billing test adds up: three calls make 0.75.
 */
const costs = {
  usage: { tokens: 9 },
  cost: 1,
  known_cost: 0.25,
  request_records: [{ id: 'r1', status: 'completed' }],
};

/**
 * The roots of the single intakes lie below this folder, so one hook at the end removes them
 * together.
 */
const folder = mkdtempSync(join(tmpdir(), 'intake-'));
after(() => rmSync(folder, { recursive: true }));

/** An intake whose model answers what is given for a photo's name, and for the SKUs. */
function intake(
  photos: Record<string, RecognizedPhoto | Error | null>,
  skus: RecognizedSkus | Error | null = {},
  root = mkdtempSync(join(folder, 'root-')),
) {
  // Holds the orders in the sequence in which they arrive. A test may empty it in place, but must
  // not replace it, because `invoke` keeps pushing to this same array.
  const asked: (PhotoOrder | SkuTextOrder)[] = [];
  const { recognize } = create({
    root,
    async invoke(_, order) {
      asked.push(order);
      // Keeps the call open for a moment, so that a second request can arrive while the first is
      // still waiting.
      await pause(5);
      // Looked up at the time of the call, so a test can change `photos` between two runs and get
      // another answer.
      const answer = order.mode === 'image' ? photos[order.image.name] : skus;
      if (answer instanceof Error) throw answer;
      // A null answer is passed on without costs, as a model that gave no reply; so is undefined,
      // for a photo that has no entry.
      return (answer && { ...costs, ...answer }) as RecognizedPhoto;
    },
  });
  return {
    root,
    asked,
    // `more` comes last and can replace the request id.
    recognize: (images: Photo[], more: Partial<IntakeRequest> = {}) =>
      recognize({ request_id: 'q1', images, ...more }),
  };
}

function primary(confidence: number, more: RecognizedPhoto = {}): RecognizedPhoto {
  return { role_candidate: 'product_primary', confidence, ...more };
}

// Puts each faulty photo behind a good one and expects the refusal to name the second photo. The
// good one isn't sent either: the whole request is checked before the first question.
test('unusable input is refused before anything is sent', async () => {
  const { asked, recognize } = intake({});
  const bytes = Buffer.from(first.data, 'base64');
  // The photo's own bytes come on top of 20 MiB of zeros, so the total is just above the limit
  // while the beginning is still a real image.
  const large = Buffer.concat([bytes, Buffer.alloc(20 * 1024 * 1024)]).toString('base64');
  // A PNG has its width in bytes 16 to 19 and its height in bytes 20 to 23. With 20 bytes it can
  // still be told as a PNG, but its height is gone.
  const cut = bytes.subarray(0, 20).toString('base64');
  // The last case collides with a default: the photo before it has no `ref_key` and gets `image-1`
  // from its position. Empty data is refused with the same message as data that is too large.
  const photos: [unknown, RegExp][] = [
    [null, /第2张图片无效/],
    [{ ...first, name: '1.bmp' }, /第2张图片格式无效/],
    [{ ...first, name: 'png' }, /第2张图片格式无效/],
    [{ ...first, data: `${first.data.slice(4)}*` }, /第2张图片编码无效/],
    [{ ...first, data: '' }, /第2张图片超过20MB/],
    [{ ...first, data: large }, /第2张图片超过20MB/],
    [{ ...first, name: '1.jpg' }, /第2张图片内容与扩展名不匹配/],
    [{ ...first, sha256: 'f'.repeat(64) }, /第2张图片内容已变化/],
    [{ ...first, data: cut }, /第2张图片尺寸无法读取/],
    [{ ...first, ref_key: 'image-1' }, /图片ref_key必须唯一/],
  ];
  for (const [photo, message] of photos) await assert.rejects(recognize([second, photo as Photo]), message);
  await assert.rejects(recognize([]), /1 至 25 张/);
  await assert.rejects(recognize(Array(26).fill(first)), /1 至 25 张/);

  // In the last case the second SKU has no `ref_key` and gets `row-2` from its position, which the
  // first has already taken. A quantity has to be a number; the text '2' is refused.
  const rest: [object, RegExp][] = [
    [{ request_id: 'q.1' }, /本次商品请求标识无效/],
    [{ skus: [{ ref_key: '第一行' }] }, /第 1 个SKU没有读到/],
    [{ skus: [{ source_quantity: '2' }] }, /SKU数量必须为正整数/],
    [{ skus: [{ source_unit: '个'.repeat(17) }] }, /第 1 个SKU的单位太长/],
    [{ skus: [{ ref_key: 'row-2' }, {}] }, /SKU ref_key必须唯一/],
  ];
  for (const [more, message] of rest) await assert.rejects(recognize([first], more), message);
  assert.equal(asked.length, 0);
});

// The emoji takes two UTF-16 units, so the text has 19,999 + 2 + 1 = 20,002. A cut after 20,000
// would leave half of the emoji; the expected text ends before it.
test('a long text is cut between two characters', async () => {
  const { text } = await normalizedInput({
    request_id: 'q1',
    images: [first],
    text: `${'字'.repeat(19_999)}😀。`,
  });
  assert.equal(text, '字'.repeat(19_999));
});

test('one photo becomes the main one: the one that the seller has chosen, else the best of the others', async () => {
  const seller = (role: Photo['role']) => ({ role, manual_override: true });
  // Each case has a name, the photos with the model's answers, and the roles expected in the order
  // of the photos. A photo that loses becomes `product_front`. In the score case, 0.1 loses to a
  // confidence of 0.2, as the score replaces the confidence of 0.9. In the last case a photo unfit
  // to be the main one becomes `product_detail` if it names a SKU, else `style_reference`, and a
  // withdrawn one is `unused`.
  const cases: [string, [Photo, RecognizedPhoto][], string[]][] = [
    [
      'the best',
      [
        [first, primary(0.7)],
        [second, primary(0.9)],
      ],
      ['product_front', 'product_primary'],
    ],
    [
      'the earlier',
      [
        [first, primary(0.7)],
        [second, primary(0.7)],
      ],
      ['product_primary', 'product_front'],
    ],
    [
      'a score counts more than the confidence',
      [
        [first, primary(0.9, { primary_score: 0.1 })],
        [second, primary(0.2)],
      ],
      ['product_front', 'product_primary'],
    ],
    [
      'chosen by the seller',
      [
        [first, primary(0.9)],
        [{ ...second, ...seller('product_primary') }, { role_candidate: 'unused' }],
      ],
      ['product_front', 'product_primary'],
    ],
    [
      'marked otherwise by the seller',
      [
        [{ ...first, ...seller('qualification') }, primary(0.9)],
        [second, primary(0.2)],
      ],
      ['qualification', 'product_primary'],
    ],
    [
      'not fit to be the main one, or withdrawn',
      [
        [first, primary(0.9, { not_primary: true })],
        [second, primary(0.9, { not_primary: true, sku_ref_keys: ['row-1'] })],
        [third, primary(0.9, { accepted: false })],
      ],
      ['style_reference', 'product_detail', 'unused'],
    ],
  ];
  for (const [name, photos, roles] of cases) {
    // The answers are keyed by name, so a copy with the seller's role still finds the answer meant
    // for it.
    const answers = Object.fromEntries(photos.map(([photo, answer]) => [photo.name, answer]));
    const receipt = await intake(answers).recognize(photos.map(([photo]) => photo));
    assert.deepEqual(
      receipt.images.map(image => image.role_candidate),
      roles,
      name,
    );
    // The warning has to appear exactly when no photo became the main one, which is so in the last
    // case.
    assert.equal(
      receipt.warnings.includes('没有认出主照片，请把一张照片设为主照片'),
      !roles.includes('product_primary'),
      name,
    );
  }
});

test('each value of a SKU says where it comes from', async () => {
  // The second photo names its SKU by `id`, twice, next to a name that no SKU has. The third is
  // withdrawn, so its claim to `c` doesn't count.
  const photos = {
    '1.png': primary(0.9, {
      metadata: { depicted_quantity: 1, depicted_unit: '瓶', appearance: '白色圆瓶' },
    }),
    '2.jpg': {
      role_candidate: 'product_detail',
      sku_ref_keys: ['s2', 's2', 'other'],
      metadata: { depicted_quantity: 2, depicted_unit: ' 瓶 ' },
    },
    '3.webp': { role_candidate: 'product_side', sku_ref_keys: ['c'], accepted: false },
  };
  const skus = [
    { ref_key: 'row-4', source_template_row: '4', source_specification: '500ml', source_unit: '瓶' },
    {
      ref_key: 'b',
      id: 's2',
      source_template_row: '5',
      source_origin: 'reference',
      source_specification: '1L',
      source_quantity: 3,
    },
    { ref_key: 'c' },
  ];
  // A null quantity from the model counts as not given, so `c` falls back to 1 as a default.
  const text = {
    sku_candidates: [{ ref_key: 'c', source_specification: '2L', source_quantity: null }],
    common_unit: '箱',
  };
  const { recognize } = intake(photos, text);
  const receipt = await recognize([first, second, third], { skus });
  // Writes each origin as "value source", with a question mark while it is pending. The sequence
  // follows the keys of `provenance`, so reordering those breaks the comparison.
  const shown = receipt.sku_candidates.map(({ matched_image_ref, provenance }) => [
    matched_image_ref,
    ...Object.values(provenance).map(
      ({ value, source, pending }) => `${value} ${source}${pending ? '?' : ''}`,
    ),
  ]);
  // The first and third SKU have no photo of their own and are shown with the main photo,
  // `image-1`; hence the two warnings below. The second has a template row but comes from a
  // reference, so its values stay pending instead of counting as `excel`.
  assert.deepEqual(shown, [
    ['image-1', '500ml excel', '1 default?', '瓶 excel', '1 model?', '瓶 model?'],
    ['image-2', '1L reference?', '3 reference?', '瓶 default?', '2 model?', '瓶 model?'],
    ['image-1', '2L model?', '1 default?', '瓶 default?', '1 model?', '瓶 model?'],
  ]);
  // The repeated name is kept once and the unknown one is dropped.
  assert.deepEqual(receipt.images[1]?.sku_ref_keys, ['s2']);
  assert.deepEqual(receipt.warnings, [
    'SKU“500ml”没有自己的照片，请核对',
    'SKU“c”没有自己的照片，请核对',
    '有照片没有用上，请核对用途',
  ]);

  // Before, 瓶 was the one unit that the SKUs gave, and it became the default for the others. Now 盒
  // stands beside it, so the model's common unit 箱 is taken instead.
  const mixed = [...skus, { ref_key: 'd', source_unit: '盒' }];
  const { sku_candidates } = await recognize([first], { skus: mixed });
  assert.equal(sku_candidates[1]?.source_unit?.value, '箱');
});

test('appearance and sizes come from the photos of the product, in whatever form the model tells them', async () => {
  // The model may give the appearance as plain text or as an object with a reason, and a list of
  // sizes may hold blanks or numbers, which are dropped.
  const photos = {
    '1.png': primary(0.9, { metadata: { appearance: ' 白色圆瓶；瓶盖大小与瓶身相近。', is_blurry: true } }),
    '2.jpg': {
      role_candidate: 'product_side',
      metadata: { appearance: { value: '', reason: '反光' }, relations: ['高度是宽度的两倍', ' ', 3] },
    },
    '3.webp': {
      role_candidate: 'style_reference',
      metadata: { appearance: '木桌，高度不明', relations: ['桌子大小不明'] },
    },
  };
  // A width of 300 is what brings the warning about low resolution; the blur warning comes from
  // the first photo's metadata.
  const small = await testPhoto('3.webp', { width: 300 });
  const receipt = await intake(photos).recognize([first, second, small]);
  // The second photo has a reason but no value, so the whole stays pending with that reason while
  // the first photo's text is kept. The table is a style reference and adds nothing.
  assert.deepEqual(receipt.appearance, {
    status: 'pending',
    value: '白色圆瓶；瓶盖大小与瓶身相近。',
    reason: '反光',
  });
  // The first entry is the clause about size, taken out of the first photo's appearance text
  // because that photo lists no relations itself.
  assert.deepEqual(receipt.relations.value, ['瓶盖大小与瓶身相近', '高度是宽度的两倍']);
  const { 'image-1': bottle, 'image-3': table } = receipt.image_metadata_candidates;
  assert.equal(bottle?.relations.source, 'appearance');
  // What is said about the table stays with its own photo, though it is left out of the product's
  // relations.
  assert.deepEqual(table?.relations.value, ['桌子大小不明']);
  assert.deepEqual(receipt.warnings, ['存在模糊图片，请人工核对', '存在分辨率偏小的图片，请人工核对']);
});

test('an answer is paid for once, also when the same is asked twice at once', async () => {
  const { asked, recognize } = intake({ '1.png': primary(0.9), '2.jpg': { role_candidate: 'unused' } });
  const receipts = await Promise.all([recognize([first, second]), recognize([first, second])]);
  // Two photos and one question about the SKUs make three calls for both requests together, not
  // six.
  assert.equal(asked.length, 3);
  // Each of them may have paid for a part.
  const total = (count: (receipt: IntakeReceipt) => number) =>
    receipts.map(count).reduce((sum, number) => sum + number);
  assert.deepEqual([total(({ attempts }) => attempts), total(({ model_calls }) => model_calls)], [3, 3]);
  assert.equal(
    total(({ billing }) => billing.images.length),
    2,
  );
  assert.equal(
    total(({ billing }) => billing.cost_cny_known),
    0.75,
  );
  // Asked a third time, the product is answered from what was kept: the digest is the same, but
  // nothing is billed again.
  const free = await recognize([first, second]);
  assert.deepEqual(
    [free.attempts, free.model_calls, free.request_digest],
    [0, 0, receipts[0]?.request_digest],
  );
  assert.deepEqual(free.billing, {
    images: [],
    text: { ...free.billing.text, counted: false },
    request_records: [],
    cost_cny_known: 0,
    cost_cny_unknown: false,
  });
  // The text is part of what is asked about the photos too, so a new one makes the three earlier
  // answers useless: 3 + 3 = 6.
  await recognize([first, second], { text: '新的说明' });
  assert.equal(asked.length, 6);
});

test('when the seller corrects the text, nothing more is paid for the earlier one', async () => {
  const asked: string[] = [];
  const { recognize } = create({
    root: mkdtempSync(join(folder, 'root-')),
    async invoke(_, { text }) {
      asked.push(text);
      await pause(5);
      return primary(0.9);
    },
  });
  const describe = (text: string) => recognize({ request_id: 'q1', images: [first, second, third], text });
  // The expectation is attached before the correction is sent, so the rejection already has a
  // handler when it comes.
  const earlier = assert.rejects(describe('玻璃'), /资料已修改/);
  // The correction must arrive while the first photo's question is open. Sent sooner, it would
  // find nothing to stop.
  while (asked.length === 0) await pause(1);
  assert.equal((await describe('玻璃瓶')).failed, false);
  await earlier;
  // One question with the old text, then three photos and the SKUs with the new one. The second
  // and third photo were never asked about with the old text.
  assert.deepEqual(asked, ['玻璃', '玻璃瓶', '玻璃瓶', '玻璃瓶', '玻璃瓶']);
});

test('a failure leaves what was recognised, and only the failed part is asked again', async () => {
  // One photo throws, one has fields of the wrong form and one gets no reply. The wrong fields
  // must not spoil the usable role beside them.
  const photos: Record<string, RecognizedPhoto | Error | null> = {
    '1.png': new Error('模型未配置'),
    '2.jpg': primary(0.9, { sku_ref_keys: 'row-1' as never, request_records: {} as never }),
    '3.webp': null,
  };
  const { asked, recognize } = intake(photos, { error: { message: '没有答复' } });
  const receipt = await recognize([first, second, third], { skus: [{}] });
  assert.deepEqual(
    receipt.images.map(({ error, role_candidate }) => [error, role_candidate]),
    [
      ['模型未配置', 'unused'],
      [null, 'product_primary'],
      ['没有识别成功，请重新识别', 'unused'],
    ],
  );
  // The four attempts are three photos and the text; a failed photo doesn't stop the rest.
  const { failed, retry_required, attempts, model_calls, usage_status, billing } = receipt;
  assert.deepEqual(
    [failed, retry_required, attempts, model_calls, usage_status],
    [true, true, 4, 3, 'incomplete'],
  );
  assert.equal(billing.cost_cny_unknown, true);
  assert.deepEqual(receipt.warnings.slice(-2), ['部分内容识别失败，请重新识别', '没有答复']);

  // The answer for the second photo was kept, so the repeat asks about the two failed photos and
  // the failed text.
  photos['1.png'] = primary(0.1);
  asked.length = 0;
  await recognize([first, second, third], { skus: [{}] });
  assert.deepEqual(
    asked.map(order => (order.mode === 'image' ? order.image.name : order.mode)),
    ['1.png', '3.webp', 'text'],
  );
});

test('a reply that recognises nothing is a failure, and the photo can be asked about again', async () => {
  const replies: RecognizedPhoto[] = [
    {},
    { role_candidate: 'bottle' },
    { role_candidate: 'unused', status: 'error' },
    { role_candidate: 'unused', status: 'not_sent' },
  ];
  for (const reply of replies) {
    const { asked, recognize } = intake({ '1.png': reply });
    assert.equal((await recognize([first])).failed, true);
    await recognize([first]);
    // The first run asks about the photo and the SKUs, the second only about the photo. The answer
    // about the SKUs still holds, because its question is made of photo digests, text and SKUs,
    // not of the roles found.
    assert.deepEqual(
      asked.map(({ mode }) => mode),
      ['image', 'text', 'image'],
    );
  }
});

test('a model that never replies keeps nobody waiting for ever, and its answer counts however late it comes', async t => {
  // `reached` tells that the first question has arrived, and `late` holds back its reply until the
  // test lets it go.
  const [reached, late] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const asked: string[] = [];
  const { recognize } = create({
    root: mkdtempSync(join(folder, 'root-')),
    async invoke(_, order) {
      asked.push(order.mode === 'image' ? order.image.name : order.mode);
      if (asked.length === 1) {
        reached.resolve();
        await late.promise;
      }
      return primary(0.9);
    },
  });
  // From here time moves only by `tick`, so the limit passes without a real wait. `invoke` has no
  // pause here, which would never end.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const product = { request_id: 'q1', images: [first, second] };
  const waiting = recognize(product);
  await reached.promise;
  // Another request for the same photos has to wait for the same open answer, and stops with it
  // instead of asking again.
  const same = recognize({ ...product, request_id: 'q3' });
  // A different photo isn't held up by the stuck one. This run must be finished before the clock
  // moves.
  assert.equal((await recognize({ request_id: 'q2', images: [third] })).failed, false);
  t.mock.timers.tick(ANSWER_LIMIT_MS);
  const { failed, batch_stopped, attempts, billing } = await waiting;
  // One attempt means that neither the second photo nor the SKUs were asked about after the stop.
  // The cost is unknown, as the open call may still be charged.
  assert.deepEqual([failed, batch_stopped, attempts, billing.cost_cny_unknown], [true, true, 1, true]);
  assert.equal((await same).batch_stopped, true);

  late.resolve();
  assert.equal((await recognize(product)).failed, false);
  // `1.png` appears once: its late answer is used by the repeat, which asks only about the second
  // photo and the SKUs.
  assert.deepEqual(asked, ['1.png', '3.webp', 'text', '2.jpg', 'text']);
});

test('an answer is kept for some days, and on a full disk as long as the program runs', async t => {
  const photos = { '1.png': primary(0.9) };
  const { root, recognize } = intake(photos);
  await recognize([first]);
  const answers = join(root, 'runtime/sop-api/intake-answers');
  // Makes the stored answers look older by their file time, which `utimesSync` takes in seconds,
  // and asks through a new intake over the same root.
  const attemptsAfter = async (days: number) => {
    const then = Date.now() / 1000 - days * 24 * 60 * 60;
    for (const name of readdirSync(answers)) utimesSync(join(answers, name), then, then);
    return (await intake(photos, {}, root).recognize([first])).attempts;
  };
  // After six days both answers are still used; after eight, the photo and the SKUs are asked
  // about again, which makes two attempts.
  assert.deepEqual([await attemptsAfter(6), await attemptsAfter(8)], [0, 2]);

  t.mock.method(fs, 'rename', async () => {
    throw Object.assign(new Error('full'), { code: 'ENOSPC' });
  });
  // Carries the replaced `rename` over to named imports of the module. It has to be repeated after
  // the restore, or later tests would still see the failing one.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const full = intake(photos);
  // The second run starts after the first has ended. It asks nothing, though the files could not
  // be put in place.
  const receipts = [await full.recognize([first]), await full.recognize([first])];
  assert.deepEqual(
    receipts.map(({ failed, attempts }) => [failed, attempts]),
    [
      [false, 2],
      [false, 0],
    ],
  );
});

test('only an issued receipt counts, and only with all its photos', async () => {
  const { recognize } = intake({ '1.png': primary(0.9), '2.jpg': {} });
  const receipt = await recognize([first, second], { request_id: 'entry', skus: [{}] });
  const { request_digest, images, sku_candidates } = receipt;
  // Only these three parts are handed back; the check returns the whole receipt that was issued
  // for them.
  const kept = { request_digest, images, sku_candidates };
  const digests = images.map(({ sha256 }) => sha256);
  assert.equal(verifyEntryReceipt(undefined, []), null);
  // Further digests do no harm, as a product may have files that were not part of the intake.
  assert.deepEqual(verifyEntryReceipt(kept, ['other', ...digests]), receipt);

  const [image, ...others] = images;
  // A changed role, missing SKUs and an unknown digest each make the receipt invalid.
  // `constructor` is a name that ordinary objects inherit, so a lookup must not take it for an
  // issued receipt.
  const changed: object[] = [
    { images: [{ ...image, role_candidate: 'unused' }, ...others] },
    { sku_candidates: [] },
    { request_digest: 'constructor' },
  ];
  for (const part of changed)
    assert.throws(() => verifyEntryReceipt({ ...kept, ...part }, digests), /识别结果已经失效/);
  assert.throws(() => verifyEntryReceipt(kept, digests.slice(1)), /图片识别回执与当前原图不匹配/);
});
