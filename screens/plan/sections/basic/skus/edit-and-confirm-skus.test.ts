/*
 * Tests how recognised SKUs are confirmed, and how values that the seller enters reach the SKUs,
 * the recognised candidates and the photos. A small host in memory answers the commands: it
 * records what is sent, merges it into `stored` and returns a copy. Each test opens a product on
 * fresh data, acts through confirmSkus or enterValue, and then checks the commands, the stored
 * data, the lines worked out from the job or the errors.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { StatedPhoto } from '../../../../../contract/images/source-images.ts';
import type { DraftForm } from '../../../../../contract/listings/drafts.ts';
import type { JobView } from '../../../../../contract/products/listing-jobs.ts';
import type { IntakeCandidate } from '../../../../../contract/products/photo-recognition.ts';
import type { ProductData } from '../../../../../contract/products/preparation.ts';
import { emptySku } from '../../../../../contract/skus/new-sku.ts';
import { createOpenProduct, type OpenProduct } from '../../../open-product/index.ts';
import { confirmSkus, enterValue, SKUS_PLACE } from './edit-and-confirm-skus.ts';
import { skuLines } from './recognized-skus.ts';

/** The product as its host keeps it. */
let stored: JobView & { form: DraftForm; revision: number };
let sent: [command: string, images?: StatedPhoto[]][];

Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: { data?: ProductData; form?: DraftForm; images?: StatedPhoto[] }) {
      // Each command but the read counts as a change: it is recorded and raises the revision by
      // one.
      if (type !== 'sop.get') {
        sent.push(payload.images ? [type, payload.images] : [type]);
        const { revision, preparation, form } = stored;
        const attachments = preparation?.attachments?.map(photo => {
          // What is stated about a photo is merged into it, without attachment_id, since the photo
          // has its own id. Photos that aren't named stay as they are. So the product knows a
          // count from the answer on.
          const { attachment_id, ...stated } =
            payload.images?.find(({ attachment_id }) => attachment_id === photo.id) ?? {};
          return { ...photo, ...stated };
        });
        stored = {
          ...stored,
          form: { ...form, ...payload.form },
          revision: revision + 1,
          preparation: { ...preparation, attachments, ...payload.data },
        };
      }
      // A copy, so that nothing the product does with the answer can change `stored`.
      return structuredClone(stored);
    },
  },
});

const guess = (value: string | number | null) => ({ value, source: 'model', pending: true });
const SAVE = 'sop.preparation_save';
const CLASSIFY = 'sop.preparation_source_images_reclassify';

/** Two SKUs were recognised in the same photo. The product has the first one, under another id. */
const CANDIDATES: IntakeCandidate[] = [
  {
    ref_key: 'row-4',
    source_template_row: '4',
    source_specification: { value: '大号', source: 'excel', pending: false },
    source_quantity: guess(2),
    source_unit: guess('个'),
    depicted_quantity: guess(1),
    depicted_unit: guess('个'),
  },
  {
    ref_key: 'seen',
    source_specification: guess('小号'),
    source_quantity: guess(1),
    depicted_quantity: guess(1),
    depicted_unit: guess('个'),
  },
];
const PHOTO = {
  id: 'main',
  name: '',
  sha256: '',
  role: 'product_primary',
  dimensions: { width: 1, height: 1 },
};

/**
 * SKU s1 has row 4 as a number, the first candidate has it as the text '4'; the tests expect one
 * line for both. The cast allows data with only the parts that matter here.
 */
async function open(sku_candidates: IntakeCandidate[], photo: object = PHOTO): Promise<OpenProduct> {
  stored = {
    id: 'p',
    state: 'editing',
    revision: 1,
    form: { skus: [{ ...emptySku('s1'), value1: '大号', price: 9, source_template_row: 4 }] },
    preparation: { revision: 1, attachments: [photo], options: { image_intake: { sku_candidates } } },
  } as never;
  const product = createOpenProduct('p', async () => true);
  await product.read();
  return product;
}
const lines = (product: OpenProduct) => {
  const { job } = product.state();
  return job ? skuLines(job) : [];
};

beforeEach(() => {
  sent = [];
});

test('all recognised SKUs are confirmed with one save, and a SKU that was new is found again', async () => {
  const product = await open(CANDIDATES);
  // In the first candidate all but the specification is pending, in the second all but the unit,
  // which it doesn't have: four each.
  assert.deepEqual(
    lines(product).map(({ inferred }) => inferred.length),
    [4, 4],
  );
  await confirmSkus(product);
  const photo = { attachment_id: 'main', role: 'product_primary', sku_ids: [] };
  // Both SKUs share the photo, so it is described once, and only after the save.
  assert.deepEqual(sent, [[SAVE], [CLASSIFY, [{ ...photo, depicted_quantity: 1, depicted_unit: '个' }]]]);
  const [first, second] = stored.form.skus ?? [];
  // The recognised 2 is filled in, while the id and the price of 9 stay.
  assert.deepEqual([first?.id, first?.source_quantity, first?.price], ['s1', 2, 9]);
  assert.deepEqual([second?.value1, second?.source_specification, second?.stock], ['小号', '小号', 5000]);
  assert.deepEqual(
    lines(product).map(({ inferred, candidate }) => [inferred.length, candidate?.confirmed]),
    [
      [0, true],
      [0, true],
    ],
  );

  const { id, source_quantity } = stored.preparation?.options?.image_intake?.sku_candidates[1] ?? {};
  assert.deepEqual([id, source_quantity], [second?.id, { ...guess(1), pending: false }]);
  // The line keeps the key 'seen' although its SKU has an id of its own. Both candidates are
  // confirmed by now, so confirming again adds no third SKU, and the 3 stays.
  enterValue(product, 'seen', 'source_quantity', 3);
  await product.saveEdits();
  await confirmSkus(product);
  assert.deepEqual(
    stored.form.skus?.map(sku => sku.source_quantity),
    [2, 3],
  );

  // A SKU that the seller removes isn't offered again.
  product.editForm(({ skus = [] }) => ({ skus: skus.slice(0, 1) }));
  assert.deepEqual(
    lines(product).map(({ key }) => key),
    ['row-4'],
  );
});

test('what the seller enters is theirs, and goes to the photo once it is complete', async () => {
  const product = await open(
    CANDIDATES.map(candidate => ({ ...candidate, depicted_quantity: guess(null), depicted_unit: '' })),
  );
  enterValue(product, 'row-4', 'depicted_quantity', 6);
  await product.saveEdits();
  // A number without its unit isn't passed on to the photo, so there is only the save.
  assert.deepEqual(sent, [[SAVE]]);
  assert.deepEqual(
    lines(product).map(({ values }) => values.depicted_quantity),
    ['6', '6'],
  );
  enterValue(product, 'row-4', 'depicted_unit', '只');
  await product.saveEdits();
  // enterValue doesn't wait for describePhotos, which sends the photo's command after the save.
  // This turn of the event loop lets that command go out.
  await new Promise(setImmediate);
  assert.deepEqual(sent.at(-1)?.[1]?.[0]?.depicted_quantity, 6);

  enterValue(product, 'row-4', 'depicted_quantity', null);
  await product.saveEdits();
  await new Promise(setImmediate);
  // The photo holds 6 from the previous answer, so an emptied field has to be sent as a clearing.
  assert.deepEqual(sent.at(-1)?.[1]?.[0]?.clear_depicted, true);
  const { image_intake } = stored.preparation?.options ?? {};
  const entered = { value: '只', source: 'manual', pending: false };
  assert.deepEqual(image_intake?.sku_candidates[0]?.depicted_unit, entered);
});

test('who corrects the text of a SKU changes what buyers read, unless that is another text', async () => {
  const product = await open([]);
  const listed = () => product.state().job?.form.skus?.[0]?.value1;
  assert.throws(() => enterValue(product, 's1', 'source_specification', '大'.repeat(31)), /最多 30 个字/);
  enterValue(product, 's1', 'source_specification', '加大号');
  assert.equal(listed(), '加大号');
  product.editForm(({ skus = [] }) => ({ skus: skus.map(sku => ({ ...sku, value1: '加大号【送挂钩】' })) }));
  // Buyers read another text than the SKU's own by now, so only source_specification changes.
  enterValue(product, 's1', 'source_specification', '特大号');
  assert.equal(listed(), '加大号【送挂钩】');
});

test('the text of a SKU stays that of the source table from which its price comes', async () => {
  const product = await open([]);
  stored.preparation = { ...stored.preparation, matrix: {}, pricing: { mode: 'source_plus' } } as never;
  // `stored` was changed directly, and the product learns of it only by reading again.
  await product.read();
  enterValue(product, 's1', 'source_specification', '加大号');
  const { value1, source_specification } = product.state().job?.form.skus?.[0] ?? {};
  assert.deepEqual([value1, source_specification], ['大号', '加大号']);
});

test('pieces can only be counted in a photo of the product', async () => {
  for (const photo of [
    { ...PHOTO, dimensions: undefined },
    { ...PHOTO, role: 'style_reference' },
  ]) {
    const product = await open(CANDIDATES, photo);
    await confirmSkus(product);
    assert.match(product.state().outcomes[SKUS_PLACE]?.text ?? '', /“大号”没有确认.*商品照片/);
    assert.throws(() => enterValue(product, 'seen', 'depicted_quantity', 2), /商品照片/);
  }
  // The refusal comes before any edit, so neither of the two photos led to a command.
  assert.deepEqual(sent, []);
});
