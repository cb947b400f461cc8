/*
 * Takes a product through its whole preparation, from a filled-in template to an adopted plan with
 * ordered images, and returns everything a test needs to make them. The steps go through the
 * product's own API and build on each other: photos need the product, recipes need its facts and
 * photos, and the order needs the adopted plan. `order` can be called again for another request on
 * the same product, and `wish` is the first one.
 */
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import type { T1Card, T1Recipe } from '../../../contract/images/marketing-image.ts';
import { photoId } from '../../../contract/products/photos.ts';
import { ORDERED_IMAGE_TYPES } from '../../../contract/products/plan.ts';
import { openService } from '../../../host/sop-api/test-service.ts';
import { writeTemplate } from '../../../sidecar/product-template/write.ts';
import { openImageService } from '../../../tests/setup/image-service.ts';
import { writeTestPhotos } from '../../../workbench/preparation/files/test-photos.ts';
import { WHOLE_POLICY } from '../../../workbench/preparation/plan-stage/test-plan.ts';
import { LISTING } from '../../../workbench/preparation/test-bound-product.ts';
import { actionsOn } from '../../../workbench/preparation/test-opened-product.ts';
import { config } from '../../providers/sop-jimeng/index.ts';
import { openMaking } from '../test-images.ts';

/**
 * The order counts: the first is the main photo, and the others belong to the cards 1 to 3 by
 * their place.
 */
const PHOTOS = ['正面.png', '桌上.png', '近景.png', '背面.png'];
/**
 * Asked every 10 ms, so that tests don't wait long for a finished task.
 */
const JIMENG_CHANNEL: Partial<ImageProfile> = {
  ...config({ storage_bucket: 'sellers-photos', storage_region: 'cn-beijing' }),
  name: '我的即梦',
  protocol: 'jimeng46_cv',
  poll_interval_ms: 10,
};
/**
 * Written into the template, and later found again by field name. The texts on the images have to
 * be taken from these values.
 */
const FACTS = { 材质: '牛津布', 用途: '收纳换季衣物', 特点: '盖子密封，一拉就开' };

/**
 * A product that a local program has started. A model paints two scenes for its marketing image, and the background of a detail
 * image.
 */
export async function orderPaintedParts(
  t: TestContext,
  protocol: 'ark_seedream_5_flash' | 'jimeng46_cv' = 'ark_seedream_5_flash',
  /** White around the product on its photos, in pixels. */
  paper = 100,
) {
  const images = await openImageService();
  t.after(() => images.close());
  const opened = await openService(t);
  const { root, route, routeProgram, attach } = opened;
  const making = await openMaking(t, opened, protocol === 'jimeng46_cv' ? JIMENG_CHANNEL : {});
  const keys = { access_key_id: 'id', secret_access_key: 'secret' };
  // This channel signs with two keys, which are stored together as one JSON text.
  if (protocol === 'jimeng46_cv') await making.channels.storeKey('own', JSON.stringify(keys));

  const template = await writeTemplate({
    商品: [
      ['商品名称', '折叠收纳箱', ''],
      ...Object.entries(FACTS).map(([field, value]) => [field, value, '']),
    ],
    SKU: ['白色', '蓝色'].map(color => [color, '', 1, '', 12.8, 60, '', '', '', '', '', '']),
  });
  const template_file = { name: '资料.xlsx', data: template.toString('base64') };
  const { id } = await routeProgram('POST', 'product-plans', {
    external_request_id: 'shop-1',
    template_file,
  });
  const { read, act } = actionsOn(id, route);
  const { revision, preparation } = await read();
  // Attaching needs the revisions that were last read, so they are fetched just before.
  const shown = { revision, preparation_revision: preparation.revision };
  await attach(id, shown, await writeTestPhotos(join(root, 'chosen'), PHOTOS, paper));
  // Read anew, because the photos have their ids only after they were attached.
  const { form, preparation: attached } = await read();
  const added = attached.attachments?.filter(({ name }) => PHOTOS.includes(name)) ?? [];
  await act('source_images_reclassify', {
    images: added.map((photo, place) => ({
      attachment_id: photo.id,
      role: place === 0 ? 'product_primary' : 'product_detail',
      // The main photo shows all of them.
      sku_ids: place === 0 ? form.skus?.map(sku => sku.id) : [],
    })),
  });
  const qualification = { status: 'not_applicable', source: '类目规则' };
  await act('save', { form: { ...form, ...LISTING }, data: { qualification } });
  await act('category_rules');

  /** Plans the images anew, with these kinds of detail images, and orders them. */
  async function order(requested_types: string[]) {
    await act('plan_generate', { content: '突出密封', unified_image_system: true });

    const { facts = [], attachments = [], operation_plan } = (await read()).preparation;
    // Pairs a text with the fact it comes from. For “盖子密封”, the source holds the whole value,
    // “盖子密封，一拉就开”, of which the text is a part.
    const textOf = (field: string, text: string) => {
      const fact = facts.find(known => known.field === field);
      return { text, fact_source: { fact_id: fact?.id ?? '', text: String(fact?.value) } };
    };
    const photos = attachments.filter(({ name }) => PHOTOS.includes(name));
    // A card with the photo of its place. Only with `isPainted` does it ask for a scene by a
    // model, which is why the third card below adds nothing to the paid pictures.
    const cardOf = (place: number, field: string, text: string, isPainted = false): T1Card => {
      const { text: label, fact_source } = textOf(field, text);
      const photo = photos[place] as (typeof photos)[number];
      return {
        card_id: `card-${place}`,
        selling_point_id: `fact:${fact_source.fact_id}`,
        status: 'ready',
        asset_id: photoId(photo),
        asset_sha: photo.sha256,
        label,
        fact_source,
        ...(isPainted && { generation: { method: 'ai_scene', version: 1 } }),
      };
    };
    const recipe: T1Recipe = {
      template_id: 'T1',
      version: 1,
      primary_asset_id: photoId(photos[0] as (typeof photos)[number]),
      title: textOf('商品名称', '折叠收纳箱'),
      subtitle: textOf('特点', '盖子密封'),
      footer: textOf('材质', '牛津布'),
      cards: [
        cardOf(1, '用途', '收纳换季衣物', true),
        cardOf(2, '特点', '一拉就开', true),
        cardOf(3, '材质', '牛津布'),
      ],
    };
    // The recipe is given to a main image that has no type yet, which thereby becomes the
    // marketing image.
    const plain = operation_plan?.proposed?.images?.find(image => image.kind === 'main' && !image.image_type);
    const hero = { id: plain?.id, image_type: 'marketing_hero', recipe };
    await act('plan_copy_set', { image_recipes: [hero] });
    // Only D3 gets a painted background. An order with D1 and D3 thus has three painted parts: two
    // scenes and this one.
    const visual = { D3: { mode: 'ai_background' } };
    await act('plan_copy_set', { detail_plan: { version: 1, requested_types, visual } });
    const policy = {
      ai_image_generation: true,
      image_profile_id: 'own',
      image_types: ORDERED_IMAGE_TYPES,
    };
    // The later spread wins, so these settings replace those of the same name in the general
    // policy.
    await act('plan_adopt', { execution_policy: { ...WHOLE_POLICY, ...policy } });
    const { image_request_id } = await act<{ image_request_id: string }>('image_prepare');
    return { id, request_id: image_request_id, profile_id: 'own' };
  }
  // The first order is placed before the tests get anything, so `wish` can be planned at once.
  return { ...opened, ...making, images, id, act, read, order, wish: await order(['D1', 'D3']) };
}
