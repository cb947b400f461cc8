/*
 * Feeds handmade receipts to `mapToJob` and looks at what it leaves in the job: roles and SKUs on
 * the attachments, and the intake under `options`. The helpers build only the fields these cases
 * need and cast the rest away. Several tests call `mapToJob` repeatedly on one job, so a later
 * expectation builds on what the earlier call wrote.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type {
  ConfirmedIntake,
  IntakeReceipt,
  ReceiptPhoto,
} from '../../../contract/products/photo-recognition.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { mapToJob } from './into-product.ts';

/**
 * The digest is the `ref_key` unless given, so `photo('a')` belongs to the file that `job('a')`
 * makes.
 */
function photo(ref_key: string, fields: Partial<ReceiptPhoto> = {}): ReceiptPhoto {
  const image = {
    ref_key,
    sha256: ref_key,
    role_candidate: 'product_side',
    sku_ref_keys: [],
    manual_override: false,
  };
  return { ...image, ...fields } as unknown as ReceiptPhoto;
}

function receipt(images: ReceiptPhoto[], sku_candidates: object[] = []): IntakeReceipt {
  const finding = { status: 'pending', value: '', reason: '反光' };
  return { images, sku_candidates, appearance: finding, relations: finding } as unknown as IntakeReceipt;
}

/**
 * The attachments start as `unused` and without SKUs, so a role or SKU seen later was written by
 * the call or set by the test.
 */
function job(...files: string[]) {
  const attachments = files.map(sha256 => ({ id: `file-${sha256}`, sha256, name: sha256, role: 'unused' }));
  const preparation: PreparationRecord = { attachments };
  return { preparation };
}

/** The SKUs of a template whose first SKU is in row 2, and one that was typed. */
const form = {
  skus: [2, 3, ''].map(row => ({ id: `s${row}`, source_template_row: row }) as unknown as DraftSku),
};

const uses = ({ preparation }: { preparation: PreparationRecord }) =>
  preparation.attachments?.map(({ role, sku_ids }: Attachment) => [role, sku_ids]);

test('photos get their roles and SKUs, and what the seller says counts more than the model', () => {
  const product = job('a', 'b', 'c', 'table');
  const images = [
    photo('a', { sku_ref_keys: ['row-2', 'other'] }),
    photo('b', { sku_ref_keys: ['row-3'] }),
    photo('c', { sku_ref_keys: ['row-3'] }),
    photo('lost'),
  ];
  // Photo `b` has two choices, and the one in `image_roles` wins because it is read after
  // `images`. Photo `c` has an empty list with the override set: the seller takes away the SKU
  // that the model named.
  const confirmed: ConfirmedIntake = {
    images: [{ ref_key: 'b', role: 'unused', confirmed: true }],
    image_roles: [
      { ref_key: 'b', role: 'product_primary', sku_ids: ['row-2'], confirmed: true },
      { ref_key: 'c', role: 'qualification', sku_ids: [], sku_manual_override: true, confirmed: false },
    ],
  };
  // The seller's template has named its SKU.
  const [, , , table] = product.preparation.attachments ?? [];
  // The receipt names no SKU for this photo, so the `s3` already on the attachment has to survive.
  Object.assign(table ?? {}, { sku_ids: ['s3'] });
  images.push(photo('table'));
  // `row-2` is found by its name and `x` by its template row 3. `gone` has neither, and in a form
  // with template rows its position isn't used, so its id is null.
  const candidates = [{ ref_key: 'gone' }, { ref_key: 'row-2' }, { ref_key: 'x', source_template_row: '3' }];
  mapToJob(product, receipt(images, candidates), form, confirmed);
  assert.deepEqual(uses(product), [
    ['product_side', ['s2']],
    ['product_primary', ['s2']],
    ['qualification', []],
    ['product_side', ['s3']],
  ]);
  const intake = product.preparation.options?.image_intake;
  // `lost` has no attachment with its digest; it stays in the list without an `asset_id`.
  assert.deepEqual(
    intake?.images.map(({ asset_id, confirmed }) => [asset_id, confirmed]),
    [
      ['file-a', false],
      ['file-b', true],
      ['file-c', false],
      [undefined, false],
      ['file-table', false],
    ],
  );
  assert.deepEqual(
    intake?.sku_candidates.map(({ id }) => id),
    [null, 's2', 's3'],
  );
  // Two of the three choices are confirmed, and one that isn't is enough to leave the purposes
  // open.
  assert.equal(intake?.purposes_confirmed, false);

  // A typed SKU has no template row, so an unknown candidate is matched by its position.
  const typed = { skus: [{ id: 'new' } as DraftSku] };
  mapToJob(product, receipt([], [{ ref_key: 'x' }]), typed);
  assert.equal(product.preparation.options?.image_intake?.sku_candidates[0]?.id, 'new');

  // By position the candidate would get `s1`; its name `large` counts first and leads to `s2`.
  const ofProgram = { skus: [{ id: 's1' }, { id: 's2', ref_key: 'large' }] as DraftSku[] };
  mapToJob(product, receipt([], [{ ref_key: 'large' }]), ofProgram);
  assert.equal(product.preparation.options?.image_intake?.sku_candidates[0]?.id, 's2');
});

test('photos that are the same file share it, unless the seller wants two things of it', () => {
  // The photos are named by index, '0' and '1', but share one digest and so one attachment.
  const same = (...photos: Partial<ReceiptPhoto>[]) =>
    receipt(photos.map((fields, index) => photo(`${index}`, { sha256: 'a', ...fields })));
  const product = job('a');
  const side = { sku_ref_keys: ['row-2'] };
  mapToJob(product, same(side, { role_candidate: 'product_primary', sku_ref_keys: ['row-3'] }), form);
  // The main role wins over the side view, and the SKUs of both photos are joined.
  assert.deepEqual(uses(product), [['product_primary', ['s2', 's3']]]);
  // Here the seller's own `unused` wins over the model's side view, while the SKU of the other
  // photo is still added.
  mapToJob(product, same({ role_candidate: 'unused', manual_override: true }, side), form);
  assert.deepEqual(uses(product), [['unused', ['s2']]]);

  // A deep copy, because a refusal must leave even the attachments inside the job unchanged.
  const before = structuredClone(product);
  const conflict = same({}, { role_candidate: 'unused', manual_override: true });
  // The seller wants photo 0 as the back view, while photo 1, the same file, was set to `unused`
  // by hand. One attachment can't have both.
  const choice = { ref_key: '0', role: 'product_back', manual_override: true } as const;
  assert.throws(() => mapToJob(product, conflict, form, { images: [choice] }), /存在冲突的人工用途/);
  assert.deepEqual(product, before);
});

test('a product counts as confirmed when the seller has confirmed all of it', () => {
  const product = job('a');
  const value = { appearance: '白色圆瓶', relations: ['瓶盖较小'] };
  const said = (appearance: unknown, relations: unknown = { value: value.relations, confirmed: true }) =>
    ({
      image_roles: [{ ref_key: 'a', role: 'product_primary', confirmed: true }],
      product_metadata: { appearance, relations },
      appearance_relations: { a: { appearance, relations: { value: [] } }, b: { appearance: { value: '' } } },
    }) as ConfirmedIntake;
  // Without a receipt the call works on what the job has from the call before, so the sequence of
  // these assertions matters.
  const confirm = (confirmed?: ConfirmedIntake, from: IntakeReceipt | null = null) => {
    mapToJob(product, from, form, confirmed);
    const intake = product.preparation.options?.image_intake;
    return [intake?.purposes_confirmed, intake?.metadata_confirmed, intake?.appearance.value];
  };
  // The job has no intake yet and no receipt is given, so nothing is written.
  assert.deepEqual(confirm(said({ value: '白色', confirmed: true })), [undefined, undefined, undefined]);
  const first = said({ value: value.appearance, confirmed: true });
  assert.deepEqual(confirm(first, receipt([photo('a')])), [true, true, '白色圆瓶']);
  const confirmed = { status: 'confirmed', value: '白色圆瓶', confirmed: true, confirmed_by: 'user' };
  // The relations of `a` and the appearance of `b` are in the right form but not confirmed, so
  // they are left out, and `b` disappears with its only finding.
  assert.deepEqual(product.preparation.options?.image_intake?.appearance_relations, {
    a: { appearance: confirmed },
  });
  // An unconfirmed correction replaces the value and takes back the confirmation of the metadata.
  assert.deepEqual(confirm(said({ value: '红色' })), [true, false, '红色']);
  // The number isn't text and is ignored, even though it is marked as confirmed; the earlier 红色
  // stays.
  assert.deepEqual(confirm(said({ value: 3, confirmed: true })), [true, false, '红色']);
  // A call without any choices takes back the confirmation of the purposes too, but keeps the
  // value.
  assert.deepEqual(confirm(), [false, false, '红色']);
});
