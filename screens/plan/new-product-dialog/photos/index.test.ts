/*
 * Checks how the intake's photos are read, recognised, given roles and SKUs, and made ready for
 * creation, with a host that answers from memory. Files go in through `add`, `invoke` gives each a
 * digest and answers the recognition that follows, and the tests compare the resulting state or
 * `forCreation()`. The host's answers depend on `roles`, `asked` and `gate`, which are set anew
 * before each test, as is `subject`. A test that changes `subject` after adding photos has to call
 * `factsChanged()`, and `pause(1)` lets a recognition finish, because `add` doesn't wait for it.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { IntakeReceipt, IntakeRequest } from '../../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../../contract/products/photo-roles.ts';
import type { PhotoPart } from '../../../../contract/products/plan-start.ts';
import type { TemplateSku } from '../../../../contract/products/template.ts';
import { createIntakePhotos, type PhotoSubject, templatePhotos } from './index.ts';
import { unclearNames } from './template-photos.ts';

/** What the model says about a photo, by its content. */
let roles: Record<string, PhotoRole | Error>;
/**
 * Its length is the number of recognitions begun, which matters because each of them is paid for.
 */
let asked: IntakeRequest[];
/** As long as it is open, no recognition is answered. */
let gate: Promise<void>;

const invoke = async (type: string, payload: unknown) => {
  if (type === 'sop.product_photo') {
    // Photos arrive in parts, and only the last part is answered with a photo. Its Base64 text
    // serves as the digest, so equal content gives equal digests. That works for files that fit
    // into one part, as the small ones here do.
    const { data, isLast } = payload as PhotoPart;
    return isLast
      ? { sha256: data, dimensions: { width: 800, height: 800 }, preview: 'small', path: '' }
      : null;
  }
  const request = payload as IntakeRequest;
  // Noted before the gate, so that a test can count a request that is still unanswered.
  asked.push(request);
  await gate;
  return receiptFor(request);
};
Object.assign(window, { listingApp: { invoke } });

function receiptFor({ images, skus = [] }: IntakeRequest): Partial<IntakeReceipt> {
  const seen = images.map(({ ref_key, sha256 = '' }) => {
    // A photo that `roles` doesn't mention is taken for a front view. An Error fails that photo
    // alone, not the whole request.
    const role = roles[sha256] ?? 'product_front';
    const failed = role instanceof Error;
    return {
      ref_key,
      role_candidate: failed ? 'unused' : role,
      sku_ref_keys: [],
      error: failed ? role.message : null,
    };
  });
  // The keys of images and SKUs come back in the order of the request. `forCreation` compares both
  // with the present ones and leaves out a receipt that differs.
  return {
    request_digest: 'digest',
    images: seen as never,
    sku_candidates: skus as never,
    image_metadata_candidates: {},
    appearance: { status: 'pending', value: '白色圆瓶' },
    relations: { status: 'pending', value: [] },
    failed: seen.some(({ error }) => error),
    warnings: [],
  };
}

/**
 * Begins with the signature of a JPEG, since the first 12 bytes of a file decide whether it is
 * taken. These are 13 characters, so what a test appends changes the digest but not that check.
 */
const JPEG = '\xff\xd8\xff\xe0 content ';

/**
 * One character becomes one byte, and codes above 255 are cut off. `btoa` throws for such
 * characters, so a photo with a Chinese name needs other content when its digest is wanted.
 */
function photo(name: string, content = JPEG + name): File {
  return new window.File([Uint8Array.from(content, character => character.charCodeAt(0))], name);
}

/** The seller brings another template, with photos by their types and photos of SKUs. */
function useTemplate(
  types: [file_name: string, type: string, row?: number][],
  skus: [string, number][] = [],
) {
  const materials = types.map(([file_name, type, row]) => {
    return { file_name, 类型: type, sku_row: row ?? null, 说明: '' };
  });
  const rows = skus.map(([image_name, row]) => ({ image_name, row }) as TemplateSku);
  // A new object replaces the old one. The intake sees it because its callback reads the variable
  // anew at each call.
  subject = { ...subject, templatePhotos: templatePhotos({ materials, skus: rows }) };
}

/** The digest that `invoke` gives to a photo. */
const digest = (name: string) => btoa(JPEG + name);

let subject: PhotoSubject;

function intake() {
  const photos = createIntakePhotos(() => subject);
  photos.open();
  const key = (name: string) => photos.state().photos.find(photo => photo.name === name)?.ref_key ?? '';
  const shown = () => photos.state().photos.map(({ name, role }) => `${name} ${role}`);
  return { ...photos, key, shown };
}

beforeEach(() => {
  roles = {};
  asked = [];
  gate = Promise.resolve();
  subject = { request_id: 'q1', name: '瓶', materials: '', skus: [], templatePhotos: [], isArriving: false };
});

test('the same photos are recognised once, unless something of them failed', async () => {
  roles = { [digest('a.jpg')]: 'product_primary', [digest('b.jpg')]: new Error('模型繁忙') };
  const photos = intake();
  await photos.add([photo('a.jpg'), photo('b.jpg')]);
  await pause(1);
  photos.factsChanged();
  // Unchanged photos cause no second request, even though b.jpg has failed.
  assert.equal(asked.length, 1);
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg unused']);

  // Now the main photo fails, and the model takes the other one for it.
  roles = { [digest('a.jpg')]: new Error('模型繁忙'), [digest('b.jpg')]: 'product_primary' };
  photos.recognizeAgain();
  await pause(1);
  // The failed second attempt leaves a.jpg its earlier role. It is still the main photo, so b.jpg
  // becomes a front view although the model proposed it as the main one.
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg product_front']);

  // Another name is no reason to pay once more, unless the seller wants it.
  assert.equal(photos.hasNewText(), false);
  subject = { ...subject, name: '玻璃瓶' };
  photos.factsChanged();
  assert.deepEqual([asked.length, photos.hasNewText()], [2, true]);
  photos.recognizeAgain();
  // The text is the name, a line break and the materials, which are empty here. The request goes
  // out before `recognizeAgain` returns, so no pause is needed.
  assert.deepEqual([asked.at(-1)?.text, photos.hasNewText()], ['玻璃瓶\n', false]);
});

test('what the seller chooses during a recognition counts more, and there is one main photo', async () => {
  const answered = Promise.withResolvers<void>();
  gate = answered.promise;
  roles = { [digest('a.jpg')]: 'product_primary', [digest('b.jpg')]: 'product_detail' };
  const photos = intake();
  await photos.add([photo('a.jpg'), photo('b.jpg'), photo('c.jpg')]);
  photos.setRole(photos.key('b.jpg'), 'product_primary');
  photos.setSkus(photos.key('c.jpg'), ['row-4']);
  answered.resolve();
  await pause(1);
  const [a, b, c] = photos.state().photos;
  // The model wanted a.jpg as the main photo and gave c.jpg no SKU. Both yield to what the seller
  // chose while the gate was closed.
  assert.deepEqual([a?.role, b?.role, c?.sku_ids], ['product_front', 'product_primary', ['row-4']]);
  photos.setRole(photos.key('a.jpg'), 'product_primary');
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg product_front', 'c.jpg product_front']);
});

test('the template says what its photos are for, unless the seller has chosen something else', async () => {
  roles = { [digest('0')]: 'product_primary', [digest('2')]: 'product_detail' };
  const photos = intake();
  const names = ['合照.jpg', '红.JPG', '证书.png', '包装.webp', '别家.jpg'];
  await photos.add(names.map((name, index) => photo(name, JPEG + index)));
  await pause(1);
  photos.setRole(photos.key('包装.webp'), 'product_side');
  // Names match without regard to extension or case: "红" and "红.jpg" both mean 红.JPG. That photo
  // becomes the main one and collects row 5 from its type and row 4 from the SKU's image name.
  useTemplate(
    [
      ['包装', '不使用'],
      ['红', 'SKU图', 5],
      ['红.jpg', '产品主图'],
      ['别家', '详情参考', 5],
      ['证书', '资质图'],
    ],
    [['红', 4]],
  );
  photos.factsChanged();
  const typed = ['红.JPG product_primary', '证书.png qualification', '包装.webp product_side'];
  assert.deepEqual(photos.shown(), ['合照.jpg product_front', ...typed, '别家.jpg style_reference']);
  // A new recognition must not undo what the template or the seller has said.
  photos.recognizeAgain();
  await pause(1);
  const { attachments, confirmed_params } = photos.forCreation();
  // Only 合照.jpg has its role from neither seller nor template, so it alone isn't marked as
  // overridden. The row given for 别家 has no effect, as a style reference gets no SKU.
  assert.deepEqual(
    attachments?.map(({ role, sku_ids, manual_override }) => [role, sku_ids?.join(), manual_override]),
    [
      ['product_front', '', false],
      ['product_primary', 'row-5,row-4', true],
      ['qualification', '', true],
      ['product_side', '', true],
      ['style_reference', '', true],
    ],
  );
  assert.deepEqual(
    confirmed_params?.image_roles?.map(({ role }) => role),
    attachments?.map(({ role }) => role),
  );
  // Another template takes the place of the first one.
  useTemplate([['合照', '产品背面']]);
  photos.factsChanged();
  // Roles from the first template go with it: 证书.png returns to the model's detail view, and 红.JPG
  // to a front view.
  assert.deepEqual(photos.shown().slice(0, 3), [
    '合照.jpg product_back',
    '红.JPG product_front',
    '证书.png product_detail',
  ]);
});

test('of several photos that the template can mean, the seller chooses', async () => {
  useTemplate(
    [['红', '产品主图']],
    [
      ['红', 4],
      ['蓝.jpg', 5],
    ],
  );
  const photos = intake();
  await photos.add([photo('红.jpg')]);
  await pause(1);
  assert.deepEqual(photos.shown(), ['红.jpg product_primary']);
  await photos.add([photo('红.png')]);
  await pause(1);
  const open = () => unclearNames(photos.state().photos, subject.templatePhotos);
  // With two candidates for "红", neither gets the template's role, and 红.jpg loses the one it had.
  assert.deepEqual(photos.shown(), ['红.jpg product_front', '红.png product_front']);
  assert.deepEqual(open(), ['第 1、2 张照片都可能是“红”，请选对应的SKU', '还没有添加表格里的照片：蓝.jpg']);
  photos.setRole(photos.key('红.png'), 'product_primary');
  // Row 4 settles which photo "红" means. Row 5 also settles the missing 蓝.jpg, because that SKU
  // now has a photo.
  photos.setSkus(photos.key('红.png'), ['row-4', 'row-5']);
  assert.deepEqual(open(), []);
  photos.remove(photos.key('红.png'));
  // With one candidate left, the template's word applies again.
  assert.deepEqual(photos.shown(), ['红.jpg product_primary']);
});

test('a product is created only with a receipt about exactly its photos', async () => {
  const photos = intake();
  const adding = photos.add([photo('a.jpg'), photo('b.jpg')]);
  assert.equal(photos.state().waitsFor, '正在读取照片');
  await adding;
  await pause(1);
  const { attachments, intake_receipt } = photos.forCreation();
  assert.deepEqual(
    [attachments?.map(({ sha256 }) => sha256), intake_receipt?.images?.length],
    [[digest('a.jpg'), digest('b.jpg')], 2],
  );
  photos.remove(photos.key('a.jpg'));
  // The old receipt still lists two photos, so it is left out at once, until the next recognition
  // has answered.
  assert.equal(photos.forCreation().intake_receipt, undefined);
  await pause(1);
  assert.equal(photos.forCreation().intake_receipt?.images?.length, 1);
  photos.remove(photos.key('b.jpg'));
  // Without photos there is nothing to recognise, so the count stays at two.
  assert.deepEqual([asked.length, photos.forCreation().attachments], [2, []]);
});

test('a confirmation holds as long as what was confirmed', async () => {
  const photos = intake();
  await photos.add([photo('a.jpg')]);
  await pause(1);
  photos.writeLook({ appearance: '透明', relations: ['深浅不同', '大小相近'] });
  // A confirmation keeps the text of what was confirmed, so the look has to be written first.
  photos.confirmLook(true);
  photos.confirmRoles(true);
  const confirmed = () => {
    const { image_roles, product_metadata } = photos.forCreation().confirmed_params ?? {};
    return [image_roles?.[0]?.confirmed, product_metadata?.appearance, product_metadata?.relations?.value];
  };
  assert.deepEqual(confirmed(), [true, { value: '透明', confirmed: true }, ['深浅不同', '大小相近']]);
  photos.setRole(photos.key('a.jpg'), 'product_side');
  photos.recognizeAgain();
  await pause(1);
  // The new role ends the confirmation of the roles only. The look doesn't contain them, and the
  // model's 白色圆瓶 doesn't replace what the seller wrote.
  assert.deepEqual(confirmed(), [false, { value: '透明', confirmed: true }, ['深浅不同', '大小相近']]);
});

test('the seller can go on without a recognition that never ends, and its late result still counts', async () => {
  const answered = Promise.withResolvers<void>();
  gate = answered.promise;
  const photos = intake();
  await photos.add([photo('a.jpg')]);
  assert.equal(photos.state().waitsFor, '正在识别照片');
  photos.goOn();
  subject = { ...subject, name: '玻璃瓶' };
  photos.factsChanged();
  // A changed name must not make the seller wait again after `goOn`.
  assert.equal(photos.state().waitsFor, '');
  assert.equal(photos.forCreation().intake_receipt, undefined);
  answered.resolve();
  await pause(1);
  assert.deepEqual(photos.shown(), ['a.jpg product_front']);
});

test('a file that cannot be used is named with its reason, and the others are taken', async () => {
  const photos = intake();
  // This text isn't Base64, so decoding its start fails. The extension makes it count as
  // unreadable and not as a folder.
  photos.open([{ kind: 'image', name: '坏的.png', data: '？' }]);
  const large = photo('大图.jpg');
  // Only the reported size is changed, so the test needn't hold 20 MB.
  Object.defineProperty(large, 'size', { value: 20 * 1024 * 1024 + 1 });
  await photos.add([
    photo('a.jpg'),
    photo('说明书.jpg', '%PDF-1.7 more'),
    photo('b.jpg', 'GIF89a with many pictures'),
    photo('c.jpg', 'GIF89a with many others'),
    large,
    photo('空.png', ''),
  ]);
  assert.notEqual(photos.state().waitsFor, '正在读取照片');
  assert.match(photos.state().refusals.join(), /“b.jpg”、“c.jpg”是 GIF 图片/);
  // The content equals that of a.jpg, so it is refused as a duplicate under another name.
  await photos.add([photo('再一次.jpg', `${JPEG}a.jpg`)]);
  assert.deepEqual(photos.shown(), ['a.jpg product_front']);
  assert.match(photos.state().refusals.join(), /重复图片：再一次.jpg/);
  useTemplate([], [['再一次.JPG', 4]]);
  photos.factsChanged();
  // The refused duplicate's name still leads to a.jpg, which therefore gets the SKU of row 4.
  assert.deepEqual(photos.forCreation().attachments?.[0]?.sku_ids, ['row-4']);
  // One photo is there already, and 25 more make 26. The whole batch is refused, not just the last
  // one.
  await photos.add(Array.from({ length: 25 }, (_, index) => photo(`${index}.jpg`)));
  assert.equal(photos.shown().length, 1);
  assert.match(photos.state().refusals.join(), /^本次最多25张参考图片/);
});
