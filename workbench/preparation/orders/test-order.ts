import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import sharp from 'sharp';
import type { Payload } from '../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import type {
  DeliveredAsset,
  ProductionModule,
  ProductionRequest,
} from '../../../contract/products/orders.ts';
import type { MatrixPreview, PreparationRecord } from '../../../contract/products/preparation.ts';
import { type Between, FORM, type Modules } from '../../../host/sop-api/test-service.ts';
import { create } from '../../../images/plans/sop-image-lineage.ts';
import { bytesDigest, writtenDigest } from '../../../platform/digest.ts';
import { TEST_MAPPING, testTable } from '../../../skus/tables/test-table.ts';
import { openProduct, type ProductView } from '../test-opened-product.ts';
import { confirmationOf, readyPreparation } from '../test-product.ts';

/** Exactly as long as a final title. The last character has two UTF-16 units. */
export const TITLE = '折叠收纳箱家用大容量衣物整理箱带盖卧室床底玩具储物盒加厚款𠮷';

const SKUS: DraftSku[] = ['白色', '蓝色'].map((value1, index) => {
  const number = index + 1;
  return { id: `s${number}`, code: `A1-0${number}`, value1, value2: '大号', price: 1, stock: 1, image: '' };
});
/** What a producer says about the SKUs. */
export const OFFERS = SKUS.map(({ image, ...sku }) => ({ ...sku, price: '37.5', stock: 7 }));

/** A new product, and a producer for its images, its title and its prices. */
export async function openOrders(t: TestContext, between?: Between, modules?: Modules) {
  const product = await openProduct(t, between, modules);
  const { service, invoke, route, act, read, id, builder_id } = product;

  /** Changes the draft and the record without any check. */
  async function fill(form: DraftForm, preparation: PreparationRecord = {}): Promise<void> {
    const draft = await invoke('builder.get', { id: builder_id });
    await invoke('builder.save', { ...draft, form: { ...draft.form, ...form } });
    await store(preparation);
  }
  function store(changes: PreparationRecord) {
    return service.inTurn(id, save => save({ preparation: { ...service.get(id).preparation, ...changes } }));
  }

  /** Changes fields of the draft and of the record, as the seller does. */
  async function save(form: Payload, data?: Payload): Promise<ProductView> {
    return act('save', { form: { ...(await read()).form, ...form }, data });
  }

  /** Confirms the product as it is now, whatever is missing. */
  async function confirm(): Promise<void> {
    const draft = await invoke('builder.get', { id: builder_id });
    const { revision = 0 } = (await read()).preparation;
    await store({ confirmed: confirmationOf({ revision }, draft) });
  }

  /** Confirms the product, orders a module, and claims the order. */
  async function claim(module: ProductionModule): Promise<ProductionRequest> {
    await confirm();
    const { id: request_id } = await act<ProductionRequest>('request', { module });
    return route('POST', `preparation-jobs/${id}/claim`, { request_id, producer: 'test-producer' });
  }

  /** Hands in the receipt for an order. */
  function hand({ request_id, input_revision, input_digest, producer }: ProductionRequest, result: Payload) {
    const order = { job_id: id, builder_id, request_id, input_revision, input_digest, producer };
    const receipt = { ...order, receipt_id: `test-${request_id}`, evidence: '人工核对', ...result };
    return route<ProductView>('POST', `preparation-jobs/${id}/receipt`, receipt);
  }

  return { ...product, fill, store, save, confirm, claim, hand };
}

/** The same for a product whose results can be ordered at once. */
export async function openFilledOrders(t: TestContext, between?: Between, modules?: Modules) {
  const orders = await openOrders(t, between, modules);
  await orders.fill({ ...FORM, title: '', skus: SKUS }, readyPreparation());
  return orders;
}

/** A product that lacks only the SKUs of this source table. */
export async function openWithTable(t: TestContext, table = testTable([{}, {}])) {
  const product = await openFilledOrders(t);
  const { act, attachNew, fill } = product;
  const pricing = { mode: 'source_plus', multiplier: '2', confirmed: true, source: '来源成本' } as const;
  await fill({ skus: [] }, { pricing });
  const { preparation } = await attachNew({ '来源表.json': JSON.stringify(table) });
  const attachment_id = preparation.attachments?.[0]?.id;
  const mapping = { ...TEST_MAPPING, scope_review: true };
  const preview = (...spu_codes: string[]) =>
    act<MatrixPreview>('matrix', {
      attachment_id,
      spu_codes: spu_codes.length > 0 ? spu_codes : ['P1'],
      mapping,
    });
  const apply = async (...spu: string[]) => act('apply_matrix', { token: (await preview(...spu)).token });
  /** Orders the SKUs and prices them. */
  async function produce(): Promise<DraftSku[]> {
    await act('confirm');
    return (await act('sku_produce')).form?.skus ?? [];
  }
  return { ...product, pricing, preview, apply, produce };
}

type Place = Pick<DeliveredAsset, 'kind' | 'order' | 'sku_ids'>;

/**
 * Draws the images for an order, from all of its photos, and returns what its receipt says about them. `skus` are those
 * of an order without a plan.
 */
export async function drawImages(
  { output_directory, input }: ProductionRequest,
  skus = SKUS.map(({ id }) => id),
): Promise<DeliveredAsset[]> {
  const { source_images = [], image_plan } = input;
  const images = image_plan ? plannedPlaces(image_plan as ImageSlot[]) : usualPlaces(skus);
  const reference_ids = source_images.map(({ id = '' }) => id);
  mkdirSync(output_directory, { recursive: true });
  return Promise.all(
    images.map(async image => {
      const [width, height] = image.kind === 'detail' ? [750, 1000] : [1024, 1024];
      const path = `${image.kind}-${image.order}.PNG`;
      const bytes = await draw(width, height, path);
      writeFileSync(join(output_directory, path), bytes);
      const sha256 = bytesDigest(bytes);
      const lineage = create({ reference_ids }, { sha256 }, source_images);
      const reviewed = { visual_checked: true, visual_evidence: '已看图', lineage };
      return { ...image, path, sha256, width, height, ...reviewed };
    }),
  );
}

/** What the producer of designed images says about them. Each has passed its review. */
export function reviewImages({ input }: ProductionRequest, assets: DeliveredAsset[]): Payload {
  const slots = input.image_plan as ImageSlot[];
  const planned_slots = slots.map(({ id: slot_id, recipe, ...slot }, index) => {
    const { role, role_label, image_type, persuasion_stage, main_decision_task, visual_dna_id } = slot;
    const observed = [{ observed_role_id: role, observed_image_type: image_type }];
    const asset_sha256 = assets[index]?.sha256;
    return {
      slot_id,
      role,
      role_label,
      image_type,
      persuasion_stage,
      main_decision_task,
      visual_dna_id,
      design_digest: writtenDigest(recipe?.design),
      quality_review: { passed: true, anchor_verified: true, asset_sha256, observed },
    };
  });
  return { ...input, assets, planned_slots, set_qa: { status: 'passed' } };
}

function usualPlaces(skus: string[]): Place[] {
  return [
    ...Array.from({ length: 10 }, (_, index) => ({ kind: 'main' as const, order: index + 1 })),
    { kind: 'detail', order: 1 },
    ...skus.map((id, index) => ({ kind: 'sku' as const, order: index + 1, sku_ids: [id] })),
  ];
}

function plannedPlaces(slots: ImageSlot[]): Place[] {
  return slots.map(slot => {
    const { kind, sku_ids } = slot;
    return { kind, order: slots.filter(other => other.kind === kind).indexOf(slot) + 1, sku_ids };
  });
}

/** A grey picture. The text makes it another file than the others. */
function draw(width: number, height: number, text: string): Promise<Buffer> {
  const picture = sharp({ create: { width, height, channels: 3, background: '#888' } });
  return picture
    .withExif({ IFD0: { ImageDescription: text } })
    .png()
    .toBuffer();
}
