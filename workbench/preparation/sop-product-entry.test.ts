/*
 * Runs the product entry in a temporary project folder, with the sidecar, the plan creation and
 * the reference lookup faked. The helper `entry` records what is sent to the sidecar and what
 * reaches plan creation, so the tests can compare whole bodies. Photos, digests and stored files
 * are real. A test usually makes a preview or hands over a photo, starts with the token or digest
 * it got, and then checks the body or the refusal. Where a receipt is needed, the intake runs in
 * the same folder as the entry.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { PlanStart, SourcePreview } from '../../contract/products/plan-start.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { testPhoto } from './files/test-photos.ts';
import { create } from './sop-product-entry.ts';
import { create as createIntake } from './sop-product-intake/index.ts';

const file = { name: '资料.xlsx', data: 'AAAA' };
const photo = await testPhoto('正面.PNG');
/**
 * Taken from the decoded bytes, not from the base64 text, because stored photos are named after
 * the digest of their bytes.
 */
const sha256 = bytesDigest(Buffer.from(photo.data, 'base64'));

/** A product entry whose sidecar answers what is given. */
function entry(t: TestContext, reply: object = { valid: true }) {
  const root = mkdtempSync(join(tmpdir(), 'entry-'));
  t.after(() => rmSync(root, { recursive: true }));
  const started: Payload[] = [];
  const sent: unknown[] = [];
  // `start` is kept apart from the previews because the helper returns its own version of it.
  const { start, ...previews } = create({
    root,
    invoke: (async (_: string, payload: object) => {
      sent.push(payload);
      return reply;
    }) as never,
    async startPlan(body) {
      // Recorded before the throw, so a start that fails here has still left its body in
      // `started`.
      started.push(body);
      if (body.name === '无效') throw new Error('没有创建');
      return { id: 'job' } as never;
    },
    references: { get: token => ({ title: token }) as never },
  });
  return {
    ...previews,
    root,
    sent,
    started,
    source: async (request: Payload) => (await previews.source(request)) as SourcePreview,
    // Starts share the request id q1 unless a test gives another, so they use the same photo
    // folder. What comes back is the body that plan creation received, not its answer.
    start: async (request: object) => {
      await start({ request_id: 'q1', name: '玻璃瓶', ...request } as PlanStart);
      return started.at(-1);
    },
  };
}

test('a product starts from a template, a reference and photos', async t => {
  const { root, templatePreview, start } = entry(t);
  const { token, valid } = await templatePreview(file);
  assert.equal(valid, true);
  // The repeated SKU and the spaces around the unit are there to be cleaned up: the body below has
  // one 's1' and the unit without spaces.
  const detail = {
    role: 'product_detail',
    sku_ids: ['s1', 's1'],
    depicted_quantity: 2,
    depicted_unit: ' 瓶 ',
  };
  const body = await start({
    template_token: token,
    reference_token: '参考瓶',
    image_system_version: 1,
    attachments: [photo, { ...photo, ...detail, ref_key: 'p2', manual_override: true }],
  });
  const path = join(root, 'runtime', 'sop-api', 'entries', 'q1', `${sha256}.png`);
  assert.equal(readFileSync(path, 'base64'), photo.data);
  // The strict comparison also counts keys whose value is undefined. `directions` must therefore
  // be present though undefined, and `image_system_version` must be absent, since only version 2
  // is passed on.
  assert.deepEqual(body, {
    name: '玻璃瓶',
    materials: '',
    template_file: file,
    reference: { title: '参考瓶' },
    reference_strategy: undefined,
    directions: undefined,
    reference_paths: [path, path],
    reference_names: [photo.name, photo.name],
    reference_images: [
      { name: photo.name, role: 'style_reference', sku_ids: [] },
      {
        name: photo.name,
        ...detail,
        ref_key: 'p2',
        sku_ids: ['s1'],
        manual_override: true,
        depicted_unit: '瓶',
      },
    ],
    image_plan_start: 'system_default',
    content: undefined,
    intake_receipt: null,
    confirmed_params: undefined,
    external_request_id: 'product-entry-q1',
  });

  // Plan creation fails after the photos were stored, and the stored photo must outlast that
  // failure.
  await assert.rejects(start({ name: '无效', attachments: [photo] }), /没有创建/);
  assert.equal(existsSync(path), true);
});

test('a product starts from a source that was found, with its photos', async t => {
  const reply: Payload = { source_path: '/source.json', name: '来源瓶', sku_count: 2, extra: 1 };
  const { root, source, sent, start } = entry(t, reply);
  // Set only now because the path needs the root that `entry` has just made. The fake sidecar
  // returns this same object, so it sees the addition.
  reply.image_paths = [join(root, 'a.png')];
  writeFileSync(join(root, 'a.png'), 'photo');
  const preview = await source({ keyword: '瓶', product_entry: false });
  // The caller's `product_entry: false` must not win over the value that the entry sets itself.
  assert.deepEqual(sent, [{ keyword: '瓶', product_entry: true }]);
  assert.deepEqual(preview.images, [{ name: 'a.png', kind: 'image', source: true, data: 'cGhvdG8=' }]);
  // A blank name falls back to the name of the source, and `extra` shows that fields the preview
  // doesn't list still reach the plan.
  const body = await start({ name: ' ', source_token: preview.token, image_system_version: 2 });
  const { source_path, name, extra, image_system_version, reference_paths } = body ?? {};
  assert.deepEqual(
    [source_path, name, extra, image_system_version, reference_paths],
    ['/source.json', '来源瓶', 1, 2, []],
  );

  const unclear = { warnings: ['找到多个商品'] };
  assert.deepEqual(await entry(t, unclear).source({}), unclear);
});

test('a photo that was handed over in parts needs only its digest afterwards', async t => {
  const { root, takePhoto, start } = entry(t);
  const hand = async (ref_key: string, data: string) => {
    const part = { request_id: 'q1', ref_key };
    // Cuts at a multiple of four characters, so that each part is base64 that can be decoded
    // alone. Offsets count bytes: of 16 characters the first part has 8, and the second starts at
    // byte 6.
    const half = 4 * Math.ceil(data.length / 8);
    const rest = { offset: (half / 4) * 3, data: data.slice(half), isLast: true };
    assert.equal(await takePhoto({ ...part, offset: 0, data: data.slice(0, half), isLast: false }), null);
    return takePhoto({ ...part, ...rest });
  };
  const handed = await hand('p1', photo.data);
  assert.deepEqual([handed?.sha256, handed?.dimensions], [sha256, { width: 800, height: 800 }]);
  assert.match(handed?.preview ?? '', /^data:image\/jpeg;/);

  const { recognize } = createIntake({ root, invoke: async () => ({}) });
  // Has a digest but no data, and a name with another extension. The photo must be found by its
  // digest alone.
  const image = { name: '网上保存的.jpg', ref_key: 'p1', sha256 };
  const intake_receipt = await recognize({ request_id: 'q1', images: [image] });
  const body = await start({ attachments: [image], intake_receipt });
  assert.deepEqual(body?.reference_paths, [handed?.path]);
  // A photo is handed over for one request, so q2 doesn't find what q1 received.
  await assert.rejects(start({ request_id: 'q2', attachments: [image] }), /这张照片已经不在软件里/);

  const faulty = [Buffer.from('%PDF-1.7 '.repeat(9)), Buffer.from(photo.data, 'base64').subarray(0, 200)];
  for (const bytes of faulty)
    await assert.rejects(hand('p2', bytes.toString('base64')), /是压缩包或文档|不完整/);
  await assert.rejects(hand('../p2', photo.data), /没有传完整/);
  // The refused photos must leave nothing beside the finished one.
  assert.deepEqual(readdirSync(dirname(handed?.path ?? '')), [`${sha256}.png`]);
});

test('with a receipt, the SKUs of the photos come from the receipt', async t => {
  const { root, start, started } = entry(t);
  const { recognize } = createIntake({ root, invoke: async () => ({}) });
  const receipt = await recognize({ request_id: 'q1', images: [photo] });
  const attachments = [{ ...photo, sku_ids: ['s1'] }];
  const body = await start({ attachments, intake_receipt: receipt });
  assert.deepEqual(body?.intake_receipt, receipt);
  // The SKU given with the photo is gone, because a receipt takes precedence over it.
  const note = { name: photo.name, role: 'style_reference', sku_ids: [] };
  assert.deepEqual(body?.reference_images, [note]);
  // Without attachments there are no digests that could match the receipt. The count below shows
  // that this start never reached plan creation.
  await assert.rejects(start({ intake_receipt: receipt }), /图片识别回执与当前原图不匹配/);
  assert.equal(started.length, 1);
});

test('a preview can be used until there are 20 newer ones', async t => {
  const { templatePreview, source, start } = entry(t, { valid: true, source_path: '/source.json' });
  const [template_token, source_token] = [(await templatePreview(file)).token, (await source({})).token];
  // Together with the two previews above this makes 20, which are all still usable. The next one
  // pushes out the template, although it has just been used, and the one after that pushes out the
  // source.
  for (let count = 0; count < 18; count += 1) await templatePreview(file);
  await start({ template_token });
  await templatePreview(file);
  await assert.rejects(start({ template_token }), /模板预览已过期/);
  await start({ source_token });
  await source({});
  await assert.rejects(start({ source_token }), /来源预览已过期/);
});

test('a faulty start is refused before anything is stored', async t => {
  const { root, templatePreview, start } = entry(t, { valid: false });
  const { token } = await templatePreview(file);
  // 28,000,000 base64 characters are 21,000,000 bytes, just above 20 MB. The last case below uses
  // 24,000,000 characters, or 18,000,000 bytes: each photo passes alone, but six make 108,000,000
  // bytes.
  const large = { name: '2.png', data: 'A'.repeat(28_000_000) };
  const copied = {
    image_plan_start: 'from_existing',
    origin_product_id: 'a'.repeat(64),
    origin_plan_id: 'p1',
  };
  // Each case breaks one rule and expects its own message. 'constructor' is a name that plain
  // objects inherit, so a careless role lookup would accept it.
  const cases: [object, RegExp][] = [
    [{ template_token: token }, /仍有格式问题/],
    [{ name: ' ' }, /请填写商品名称/],
    [{ request_id: '../q1' }, /本次商品请求标识无效/],
    [{ image_plan_start: 'other' }, /图片规划从哪里开始/],
    [{ ...copied, origin_product_id: 'job' }, /请重新选择要沿用/],
    [{ ...copied, origin_plan_id: 'p.1' }, /请重新选择要沿用/],
    [{ attachments: Array(26).fill(photo) }, /最多添加 25 张/],
    [{ attachments: [{ ...photo, role: 'constructor' }] }, /图片用途无效/],
    [{ attachments: [{ ...photo, sku_ids: null }] }, /关联的SKU无效/],
    [{ attachments: [{ ...photo, sku_ids: [' '] }] }, /关联的SKU无效/],
    [{ attachments: [{ ...photo, depicted_quantity: 2 }] }, /一起填写/],
    [{ attachments: [photo, { ...photo, data: '' }] }, /第2张图片是空文件/],
    [{ attachments: [photo, { ...photo, data: 'AAAA' }] }, /第2张图片不是图片/],
    [{ attachments: [photo, large] }, /第2张图片超过 20 MB/],
    [{ attachments: Array(6).fill({ ...large, data: 'A'.repeat(24_000_000) }) }, /参考图片超过大小范围/],
  ];
  for (const [request, message] of cases) await assert.rejects(start(request), message);
  assert.equal(existsSync(join(root, 'runtime')), false);
  // The unchanged values are accepted, so the two refusals above came from the one field that each
  // case altered.
  assert.equal((await start(copied))?.origin_plan_id, 'p1');
});
