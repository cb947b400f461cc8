/*
 * Opens a product whose whole plan waits for review, and offers steps to finish its images and
 * adopt it. `openProposal` sends photos, the plan and the spec options through the same actions
 * and commands as the service, then stores the captured plan directly. Loading the module adds two
 * test actions to the shared `ACTIONS` table, and the returned `finishImages` and `adoptImages`
 * reach them through `act`. The image helpers work on the plan record that `openProposal` has
 * stored, so it comes first.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftEdit } from '../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../contract/listings/drafts.ts';
import { adoptedCopy, COPY_SKILLS } from '../../../contract/products/listing-texts.ts';
import type { ExecutionPolicy, ProductPlan, ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { Between, Modules } from '../../../host/sop-api/test-service.ts';
import { planning } from '../../plan/current-skus.ts';
import { build } from '../../plan/sop-sku-plan.ts';
import { ACTIONS } from '../actions.ts';
import { testPhoto } from '../files/test-photos.ts';
import { openFilledOrders } from '../orders/test-order.ts';
import { planImages } from '../planned-images.ts';
import type { ProductView } from '../test-opened-product.ts';
import { change } from '../work.ts';
import { adoptPlan } from './adopt/index.ts';

/** How a plan goes on that is adopted as a whole. The seller publishes it themselves. */
export const WHOLE_POLICY: ExecutionPolicy = {
  ai_image_generation: false,
  publish_mode: 'manual_review',
  auto_task_generation: false,
  retry_policy: { max_attempts: 1 },
  inventory_policy: { mode: 'frozen' },
  exception_policy: { mode: 'pause_for_review' },
};

interface Finishing {
  /**
   * Runs `generate` after `create`, and then no image version is asked for by name.
   */
  drawn?: boolean;
  /** What the seller chooses for all images. */
  patch?: DraftEdit;
}

/** The seller plans images, leaves out those that lack something, and is ready to have the others made, or drawn. */
const test_finish_images = change(async ({ job, draft, body, persist }) => {
  const { drawn, patch } = body as Finishing;
  const version = drawn ? {} : { image_system_version: 2 };
  planImages(job, draft, { operation: 'create', ...version });
  if (drawn) planImages(job, draft, { operation: 'generate' });
  // Saved before the detail photos are chosen, so the selection below builds on what the patch has
  // set.
  if (patch) planImages(job, draft, { operation: 'save', patch });
  const { image_draft } = job.preparation.operation_plan ?? {};
  const details = job.preparation.attachments.filter(({ role }) => role === 'product_detail');
  if (details.length > 0) {
    // An empty `asset_id` counts as none, hence `||`: the attachment's own id takes its place.
    const detail_asset_ids = details.map(({ id, asset_id }) => asset_id || id);
    // Only the detail photos are replaced. The rest of the selection, such as a primary photo,
    // stays.
    const material_selection = { ...image_draft?.material_selection, detail_asset_ids };
    planImages(job, draft, { operation: 'save', patch: { material_selection } });
  }
  // Read again, since the saves above may have given the job another draft.
  const planned = job.preparation.operation_plan?.image_draft?.images ?? [];
  // Splits the list in two: the pass with `false` gathers what stays, the one with `true` what is
  // left out. A SKU image that waits still stays, because the test for its kind makes the left
  // side false.
  const [images, deleted_images] = [false, true].map(isLeftOut =>
    planned.filter(image => (image.kind !== 'sku' && isWaiting(image)) === isLeftOut),
  );
  planImages(job, draft, { operation: 'save', patch: { images, deleted_images } });
  // Applying hands the images over, so those that wait have to be left out before. `persist` comes
  // last and stores all steps together.
  planImages(job, draft, { operation: 'apply' });
  await persist();
});
const test_adopt_images = change((work, services) => adoptPlan(work, services, { image_only: true }));
// This happens on import, before a test can send either action.
Object.assign(ACTIONS, { test_finish_images, test_adopt_images });

/** A product with photos, whose whole plan waits for the seller. Its texts are adopted, but not in the draft yet. */
export async function openProposal(
  t: TestContext,
  changes: ProductPlan = {},
  between?: Between,
  photos: string[] = [],
  modules?: Modules,
) {
  const product = await openFilledOrders(t, between, modules);
  const { act, attachNew, read, store, invoke, builder_id: id } = product;
  // An empty list is truthy: the first photo becomes a primary one that is tied to no SKU. A name
  // that isn't listed here gives `undefined`, and its photo becomes a detail one.
  const shown = { '商品.png': [], '白色.png': ['s1'], '蓝色.png': ['s2'] };
  const drawn = Object.keys(shown).map(async (name, shade) => {
    return [name, Buffer.from((await testPhoto(name, { shade, paper: 100 })).data, 'base64')] as const;
  });
  if (photos.length > 0) await product.attach(...photos);
  const { preparation: attached } = await attachNew(Object.fromEntries(await Promise.all(drawn)));
  const images = attached.attachments?.map(({ id, name }) => {
    const sku_ids = shown[name as keyof typeof shown];
    return {
      attachment_id: id,
      role: sku_ids ? 'product_primary' : 'product_detail',
      sku_ids: sku_ids ?? [],
    };
  });
  await act('source_images_reclassify', { images });

  // Read after the photos got their roles, so that the plan is asked for with these.
  const { preparation } = await read();
  const { name = '', source, facts = [], attachments = [] } = preparation;
  const { form, revision } = await invoke('builder.get', { id });
  const { skus = [], store_id = '' } = form;
  const context = { scope: 'full' as const, name, source, facts, attachments, skus, previous: null };
  const answer = await invoke('builder.sop_plan', { id, revision, content: '', context });
  const options = await invoke('builder.spec_options', { store_id, categories: categoryNames(form) });
  // A changed field replaces the answered one as a whole; nested values aren't merged.
  const plan: ProductPlan = { ...answer.plan, ...changes };
  const { title = '', sku_copy: rows } = plan;
  const copy_skills = Object.fromEntries(
    COPY_SKILLS.map(skill => [
      skill,
      { adopted: adoptedCopy(skill, plan[skill] as never, 'system_default') },
    ]),
  );
  const decision = {
    original_title: '',
    ai_suggested_title: title,
    final_title: title,
    source: 'ai',
  } as const;
  // Captured with the same `copy_skills` that are stored below. Otherwise the plan would be tied
  // to a product without its adopted texts.
  const proposed = planning.capture(
    { ...plan, title_decision: decision, sku_plan: build({ form, rows, images: plan.images }, options) },
    { preparation: { ...preparation, copy_skills }, form },
  );
  // Tests that name the plan's revision themselves send 1 because of this.
  const operation_plan: ProductPlanRecord = { state: '待审核方案', revision: 1, proposed };
  await store({ copy_skills, operation_plan });

  /** Adopts the plan as it is now. */
  async function adopt(body: Payload = {}, action = 'plan_adopt'): Promise<ProductView> {
    // The current revision is read for each adoption. `body` comes after it, so a test can still
    // send another `plan_revision`.
    const { revision: plan_revision } = (await read()).preparation.operation_plan ?? {};
    return act(action, { plan_revision, ...body });
  }
  return {
    ...product,
    adopt,
    finishImages: (body: Finishing = {}) => act('test_finish_images', { ...body }),
    adoptImages: (body: Payload) => adopt(body, 'test_adopt_images'),
  };
}

/** An image channel that can be used. */
export function addChannel(root: string, id = 'channel-1'): void {
  const folder = join(root, 'runtime/image-connector');
  const profile = {
    id,
    name: '测试渠道',
    protocol: 'ark_seedream_5_flash',
    model: 'image-1',
    revision: 1,
    key_revision: 1,
  };
  // Creates the connector folder on the way, which both files below need.
  mkdirSync(join(folder, 'keys'), { recursive: true });
  // Replaces the list: after a second call with another id, only that channel is listed, though
  // both key files exist.
  writeFileSync(join(folder, 'profiles.json'), JSON.stringify([profile]));
  writeFileSync(join(folder, 'keys', `${id}.dpapi`), 'key');
}
