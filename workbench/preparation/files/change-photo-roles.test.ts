/*
 * Checks who decides what a photo shows. The test adds two photos, marks one as a certificate by
 * its `kind`, and sends role changes through `act`. Wrong requests must leave the stored roles as
 * they were, and a correct one must reach both the photo and the revision.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { openProduct } from '../test-opened-product.ts';
import { testPhoto } from './test-photos.ts';

test('the seller says which SKUs of the product a photo shows, but a certificate shows none', async t => {
  const { act, attachNew, read, service, id } = await openProduct(t);
  const photos = await Promise.all([1, 2].map(shade => testPhoto('photo.png', { shade })));
  const [front, certificate] = photos.map(({ data }) => Buffer.from(data, 'base64')) as [Buffer, Buffer];
  const { form, preparation } = await attachNew({ 'front.png': front, 'certificate.png': certificate });
  const [a, b] = preparation.attachments ?? [];
  const attachments = [a, { ...b, kind: '资质' }] as typeof preparation.attachments;
  await service.inTurn(id, save => save({ preparation: { ...preparation, attachments } }));

  const sku_ids = form?.skus?.map(({ id }) => id);
  const shown = { attachment_id: a?.id, role: 'product_front', sku_ids };
  // The valid entry comes first in each request. It must not be stored either when the second one
  // is refused, so a request counts as a whole.
  for (const [wrong, message] of [
    [{ ...shown, sku_ids: ['other'] }, /必须属于当前商品/],
    [{ ...shown, attachment_id: b?.id }, /必须引用当前已上传图片/],
  ] as const)
    await assert.rejects(act('source_images_reclassify', { images: [shown, wrong] }), message);
  assert.equal((await read()).preparation.attachments?.[0]?.role, a?.role);

  // A model has taken the photo for a certificate.
  await service.inTurn(id, save => {
    // Only the role says certificate here. `kind` and the bindings don't, so the photo can still
    // be given another role.
    const guessed = attachments?.with(0, { ...a, role: 'qualification' } as Attachment);
    return save({ preparation: { ...preparation, attachments: guessed } });
  });
  await act('source_images_reclassify', { images: [shown] });
  const changed = (await read()).preparation;
  assert.deepEqual(changed.attachments?.[0]?.sku_ids, sku_ids);
  assert.equal(changed.revision, Number(preparation.revision) + 1);
});
