/*
 * Takes a product through the service's own routes, so that tests can begin with one that is
 * planned or bound. A start function only creates the product and answers its id. `prepareProduct`
 * then saves, confirms, plans, adopts, delivers images and checks, and `openBound` adds the
 * binding. Each step builds on what the service has stored by then, so their order matters, and
 * the product is read again where a step needs its current state.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { storeOptions } from '../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { noReference, openService } from '../../host/sop-api/test-service.ts';
import { openProductEntry } from '../../host/sop-workbench/product-entry.ts';
import { writeTemplate } from '../../sidecar/product-template/write.ts';
import { testTable } from '../../skus/tables/test-table.ts';
import { testPhoto } from './files/test-photos.ts';
import { drawImages, reviewImages } from './orders/test-order.ts';
import { BY_ITSELF } from './plan-stage/test-hand-over.ts';
import { addChannel } from './plan-stage/test-plan.ts';
import { actionsOn, type ProductView } from './test-opened-product.ts';

/** What the seller chooses for a product beside its template. */
export const LISTING = {
  store_id: 'recstore01',
  store_ids: ['recstore01'],
  publish_date: '2099-12-31',
  category1: '厨房用品',
  category2: '厨房收纳',
  category3: '保鲜盒',
  attributes: [{ name: '材质', value: '玻璃' }],
  spec1: '规格',
  spec2: '数量',
};

type Opened = Awaited<ReturnType<typeof openService>>;
/** Creates a product, and answers its id. */
type Start = (opened: Opened) => Promise<string>;

/** A product that a model has planned, with its images and its product record. The seller has adopted all of it. */
export async function openBound(t: TestContext, start: Start = fromTemplate) {
  const opened = await openService(t);
  const { route } = opened;
  // This revision is from the last read in `prepareProduct`. The binding sends it, so nothing
  // should change the product in between.
  const { id, builder_id, revision } = await prepareProduct(opened, start);
  await route('POST', `listing-jobs/${id}/prepare-bind`, { revision, confirmed: true });
  return { ...opened, id, builder_id: builder_id ?? '' };
}

/** The same as it is before its record is created. */
export async function prepareProduct(opened: Opened, start: Start): Promise<ProductView> {
  const { root, route } = opened;
  const id = await start(opened);
  const { path, read, act } = actionsOn(id, route);
  const plan = { product_plan_mode: true, unified_image_system: true, image_content_version: 2 };
  const qualification = { status: 'not_applicable', source: '类目规则' };
  // The form is saved as a whole: what the start has filled in is read first, and `LISTING`
  // replaces the fields that it names. The categories are thus stored before their rules are asked
  // for.
  const { form } = await act('save', {
    form: { ...(await read()).form, ...LISTING },
    data: { qualification, direction: '突出密封' },
  });
  await act('category_rules');
  // Derived from the form that the save has answered, so the confirmed selection fits the stores
  // and categories of `LISTING`.
  const options_confirmation = { selection: storeOptions(form ?? {}) };
  await act('confirm', { basics_only: true, options_confirmation });
  await act('plan_generate', { content: '突出密封', ...plan });
  // Comes before the adoption, whose policy names an image channel.
  addChannel(root);
  const images = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main', 'marketing_main', 'detail', 'sku'],
  };
  // `images` is spread last, so its settings win over equal ones in `BY_ITSELF`.
  await act('plan_adopt', { execution_policy: { ...BY_ITSELF, ...images } });

  // The requests are read only after the adoption. The one of the module `images` is claimed, and
  // its images are drawn from the order that the claim answers.
  const { requests = {} } = (await read()).preparation;
  const request_id = Object.values(requests).find(({ module }) => module === 'images')?.id;
  const order = await route<ProductionRequest>('POST', `${path}/claim`, { request_id, producer: 'painter' });
  // The product is read after the claim. Where it and the order have a field of the same name, the
  // product's value is used.
  const { input_revision, input_digest, producer, builder_id } = { ...order, ...(await read()) };
  const assets = await drawImages(order);
  // The receipt names the same request and producer as the claim, along with the input's revision
  // and digest. What `reviewImages` returns is spread last and would replace equal fields.
  await route('POST', `${path}/receipt`, {
    job_id: id,
    builder_id,
    request_id,
    input_revision,
    input_digest,
    producer,
    receipt_id: 'images',
    evidence: '人工核对',
    ...reviewImages(order, assets),
  });
  // The revision is read right before the check, because the one from an earlier step may be
  // outdated after the receipt.
  await route('POST', `listing-jobs/${id}/check`, { revision: (await read()).revision });
  return read();
}

/** From a source table with two SKUs. */
export async function fromTable({ root, service }: Opened, name = '保温杯'): Promise<string> {
  // Each file gets a new folder below the root, so files with equal names can't overwrite each
  // other.
  const put = (file: string, content: string | Buffer) => {
    const path = join(mkdtempSync(join(root, 'chosen-')), file);
    writeFileSync(path, content);
    return path;
  };
  // Each place is one product.
  const spu_source_url = `https://example.feishu.cn/base/bas1?table=${encodeURIComponent(name)}`;
  const skus = [{ suggested_price: 29.9 }, { suggested_price: 49.9 }];
  const table = { ...testTable(skus, [{ name }]), spu_source_url };
  const source_path = put('来源表.json', JSON.stringify(table));
  const reference_names = ['正面.png', '一个.png', '两个.png'];
  const photos = await Promise.all(reference_names.map((photo, shade) => testPhoto(photo, { shade })));
  // The first photo belongs to no SKU. The others follow the table's rows: index 1 gives `row-1`
  // and index 2 gives `row-2`. A further SKU would need a further photo to have its own.
  const reference_images = reference_names.map((photo, index) => {
    const sku_ids = index ? [`row-${index}`] : [];
    return { name: photo, role: 'product_primary', sku_ids, manual_override: true };
  });
  // The names, images and paths of the photos are parallel lists. All are mapped from
  // `reference_names`, and `Promise.all` keeps that order, so the same index means the same photo.
  const { id } = await service.startPlan({
    name,
    image_system_version: 2,
    image_plan_start: 'system_default',
    source_path,
    reference_names,
    reference_images,
    reference_paths: photos.map(({ name: photo, data }) => put(photo, Buffer.from(data, 'base64'))),
  });
  return id;
}

/**
 * Goes the way of the product entry: the workbook is written in memory and previewed as base64,
 * and the preview answers the token with which `start` refers to it. The preview therefore has to
 * come first.
 */
export const fromTemplate: Start = async ({ root, invoke, service }) => {
  const entry = openProductEntry({ root, invoke, jobs: service, readReference: noReference });
  const bytes = await writeTemplate({
    商品: [
      ['材质', '高硼硅玻璃', ''],
      ['特点', '盖子密封', ''],
    ],
    SKU: [
      ['640ML', 'ml', 3, '带盖', 39.9, 800, '', '', '', 'B-1', '', ''],
      ['1040ML', 'ml', 1, '带盖', 49.9, 800, '', '', '', '', '', ''],
    ],
  });
  const file = { name: '保鲜盒.xlsx', data: bytes.toString('base64') };
  const { token: template_token } = await entry.templatePreview(file);
  const photo = { ...(await testPhoto('正面.png')), role: 'product_primary' as const };
  const { id } = (await entry.start({
    request_id: 'q1',
    name: '玻璃保鲜盒',
    template_token,
    materials: '',
    attachments: [photo],
    ...({ image_system_version: 2, image_plan_start: 'system_default' } as const),
  })) as ProductView;
  return id;
};
