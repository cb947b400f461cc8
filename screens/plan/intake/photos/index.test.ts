/*
 * Tests the photo store of the intake through its public methods, with a replaced
 * `listingApp.invoke` in place of the background. `roles` decides what a recognition answers,
 * `gate` when it does, and `asked` records what was requested. The tests replace these variables
 * and `subject` while they run, and `beforeEach` sets them back, so they rely on running one after
 * another.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { IntakeReceipt, IntakeRequest, PhotoRole } from '../../../../contract/intake.ts';
import type { PhotoPart } from '../../../../contract/product-entry.ts';
import type { TemplateSku } from '../../../../contract/product-template.ts';
import { templateRows } from '../sku-rows.ts';
import { createIntakePhotos, type PhotoSubject } from './index.ts';

/** What the model says about a photo, by its content. */
let roles: Record<string, PhotoRole | Error>;
/**
 * In the order of sending. Its length shows whether a change has led to a new recognition.
 */
let asked: IntakeRequest[];
/** As long as it is open, no recognition is answered. */
let gate: Promise<void>;

/**
 * The data of the last part serves as the digest. A photo sent in one part therefore has its whole
 * content in base64 as its digest, which is what `digest` computes. Any other type of request is
 * taken for a recognition.
 */
const invoke = async (type: string, payload: unknown) => {
  if (type === 'sop.product_photo') {
    const { data, isLast } = payload as PhotoPart;
    return isLast
      ? { sha256: data, dimensions: { width: 800, height: 800 }, preview: 'small', path: '' }
      : null;
  }
  const request = payload as IntakeRequest;
  asked.push(request);
  // `receiptFor` runs after the gate, so the answer follows `roles` as they are then, not as they
  // were when the request was sent.
  await gate;
  return receiptFor(request);
};
Object.assign(window, { listingApp: { invoke } });

/**
 * A digest without an entry in `roles` gives 'product_front'. An Error gives 'unused' with its
 * message, and a single one marks the whole receipt as failed.
 */
function receiptFor({ images, skus = [] }: IntakeRequest): Partial<IntakeReceipt> {
  const seen = images.map(({ ref_key, sha256 = '' }) => {
    const role = roles[sha256] ?? 'product_front';
    const failed = role instanceof Error;
    return {
      ref_key,
      role_candidate: failed ? 'unused' : role,
      sku_ref_keys: [],
      error: failed ? role.message : null,
    };
  });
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
 * Files are told apart by their first bytes, so a usable photo needs this beginning. `photo` turns
 * each character into one byte, which works up to \xff.
 */
const JPEG = '\xff\xd8\xff\xe0 content ';

function photo(name: string, content = JPEG + name): File {
  return new window.File([Uint8Array.from(content, character => character.charCodeAt(0))], name);
}

/** The digest that `invoke` gives to a photo. */
const digest = (name: string) => btoa(JPEG + name);

/**
 * The store gets a function that reads this variable. A test edits the product by assigning a new
 * object and then calling `factsChanged`.
 */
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
  subject = { request_id: 'q1', name: '瓶', materials: '', skus: [] };
});

test('the same photos and texts are recognised once, unless something of them failed', async () => {
  roles = { [digest('a.jpg')]: 'product_primary', [digest('b.jpg')]: new Error('模型繁忙') };
  const photos = intake();
  await photos.add([photo('a.jpg'), photo('b.jpg')]);
  // `add` resolves when the files are read, not when they are recognised. The pause lets the
  // answer arrive.
  await pause(1);
  photos.factsChanged();
  assert.equal(asked.length, 1);
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg unused']);

  // Now the main photo fails, and the model takes the other one for it.
  roles = { [digest('a.jpg')]: new Error('模型繁忙'), [digest('b.jpg')]: 'product_primary' };
  // This asks again only because b.jpg failed before. a.jpg keeps its role although it fails now,
  // and since there is already a main photo, b.jpg becomes 'product_front' instead of a second
  // one.
  photos.recognizeAgain();
  await pause(1);
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg product_front']);
  subject = { ...subject, name: '玻璃瓶' };
  photos.factsChanged();
  // The second call finds the new name already asked for and sends nothing. There is no pause
  // before the check, so the request has to leave within the first call.
  photos.factsChanged();
  assert.deepEqual(
    asked.map(({ text }) => text),
    ['瓶\n', '瓶\n', '玻璃瓶\n'],
  );
});

test('what the seller chooses during a recognition counts more, and there is one main photo', async () => {
  const answered = Promise.withResolvers<void>();
  gate = answered.promise;
  roles = { [digest('a.jpg')]: 'product_primary', [digest('b.jpg')]: 'product_detail' };
  const photos = intake();
  await photos.add([photo('a.jpg'), photo('b.jpg'), photo('c.jpg')]);
  // The gate is still closed here, so both choices come before the answer. The model then proposes
  // a.jpg as the main photo, but b.jpg holds that role by choice and a.jpg becomes
  // 'product_front'. The empty `sku_ref_keys` of the receipt don't clear 'row-4' either.
  photos.setRole(photos.key('b.jpg'), 'product_primary');
  photos.setSkus(photos.key('c.jpg'), ['row-4']);
  answered.resolve();
  await pause(1);
  const [a, b, c] = photos.state().photos;
  assert.deepEqual([a?.role, b?.role, c?.sku_ids], ['product_front', 'product_primary', ['row-4']]);
  // Choosing a new main photo takes the role from the earlier one.
  photos.setRole(photos.key('a.jpg'), 'product_primary');
  assert.deepEqual(photos.shown(), ['a.jpg product_primary', 'b.jpg product_front', 'c.jpg product_front']);
});

test('a product is created only with a receipt about exactly its photos', async () => {
  const photos = intake();
  // Not awaited, so that the state during the reading can be seen.
  const adding = photos.add([photo('a.jpg'), photo('b.jpg')]);
  assert.equal(photos.state().waitsFor, '正在读取照片');
  await adding;
  await pause(1);
  const { attachments, intake_receipt } = photos.forCreation();
  assert.deepEqual(
    [attachments?.map(({ sha256 }) => sha256), intake_receipt?.images?.length],
    [[digest('a.jpg'), digest('b.jpg')], 2],
  );
  // The receipt about two photos is void at once, before the new one about b.jpg arrives.
  photos.remove(photos.key('a.jpg'));
  assert.equal(photos.forCreation().intake_receipt, undefined);
  await pause(1);
  assert.equal(photos.forCreation().intake_receipt?.images?.length, 1);
  photos.remove(photos.key('b.jpg'));
  // Two requests in all: one for both photos and one for b.jpg alone. Removing the last photo asks
  // nothing.
  assert.deepEqual([asked.length, photos.forCreation().attachments], [2, []]);
});

test('a confirmation holds as long as what was confirmed', async () => {
  const photos = intake();
  await photos.add([photo('a.jpg')]);
  await pause(1);
  photos.writeLook({ appearance: '透明', relations: ['深浅不同', '大小相近'] });
  photos.confirmLook(true);
  photos.confirmRoles(true);
  // Reads `forCreation` anew on each call, to compare the confirmations before and after the
  // change.
  const confirmed = () => {
    const { image_roles, product_metadata } = photos.forCreation().confirmed_params ?? {};
    return [image_roles?.[0]?.confirmed, product_metadata?.appearance, product_metadata?.relations?.value];
  };
  assert.deepEqual(confirmed(), [true, { value: '透明', confirmed: true }, ['深浅不同', '大小相近']]);
  // A changed role withdraws only the confirmation of the roles. The look was confirmed separately
  // and keeps the seller's '透明', although a receipt here proposes '白色圆瓶'.
  photos.setRole(photos.key('a.jpg'), 'product_side');
  photos.recognizeAgain();
  await pause(1);
  assert.deepEqual(confirmed(), [false, { value: '透明', confirmed: true }, ['深浅不同', '大小相近']]);
});

test('the seller can go on without a recognition that never ends, and its late result still counts', async () => {
  const answered = Promise.withResolvers<void>();
  gate = answered.promise;
  const photos = intake();
  await photos.add([photo('a.jpg')]);
  assert.equal(photos.state().waitsFor, '正在识别照片');
  // From here on `waitsFor` stays empty, even when a new name calls for another recognition, and
  // the product can be created without a receipt.
  photos.goOn();
  subject = { ...subject, name: '玻璃瓶' };
  photos.factsChanged();
  assert.equal(photos.state().waitsFor, '');
  assert.equal(photos.forCreation().intake_receipt, undefined);
  answered.resolve();
  await pause(1);
  assert.deepEqual(photos.shown(), ['a.jpg product_front']);
});

test('a file that cannot be used is named with its reason, and the others are taken', async () => {
  const photos = intake();
  // This data is no valid base64. It must neither stop the other files nor leave the store
  // waiting, which the check of `waitsFor` below shows.
  photos.open([{ kind: 'image', name: '坏的.png', data: '？' }]);
  const large = photo('大图.jpg');
  // One byte more than 20 MB, without building such a file.
  Object.defineProperty(large, 'size', { value: 20 * 1024 * 1024 + 1 });
  await photos.add([
    photo('a.jpg'),
    photo('说明书.jpg', '%PDF-1.7 more'),
    photo('b.jpg', 'GIF89a with many pictures'),
    large,
    photo('空.png', ''),
  ]);
  assert.notEqual(photos.state().waitsFor, '正在读取照片');
  // The same bytes as a.jpg under another name, so the digest is the same and the photo is refused
  // as a duplicate.
  await photos.add([photo('再一次.jpg', `${JPEG}a.jpg`)]);
  assert.deepEqual(photos.shown(), ['a.jpg product_front']);
  assert.match(photos.state().refusals.join(), /重复图片：再一次.jpg/);
  // The SKU names the refused duplicate, in other case. Its row still ends up at a.jpg, which has
  // the same content.
  const [sku] = templateRows([
    { row: 4, specification: '', unit: '', image_name: '再一次.JPG' } as TemplateSku,
  ]);
  subject = { ...subject, skus: sku ? [sku] : [] };
  assert.deepEqual(photos.forCreation().attachments?.[0]?.sku_ids, ['row-4']);
  // With the one already there it would be 26. The whole batch is refused rather than cut to 24.
  await photos.add(Array.from({ length: 25 }, (_, index) => photo(`${index}.jpg`)));
  assert.equal(photos.shown().length, 1);
  assert.match(photos.state().refusals.join(), /^本次最多25张参考图片/);
});
