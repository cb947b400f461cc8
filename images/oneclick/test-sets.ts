/*
 * Sets up a throwaway project on disk and takes one set of images in it as far as a finished
 * sample. Everything is shared through the project root: the photo, the product and the channel
 * are written there first, and later calls read them back from there. So a second program that is
 * given nothing but the root can go on with the same set. The project has to exist before a sample
 * is made, and what was stored is read afresh from disk at each call.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import sharp from 'sharp';
import type { OneclickSet } from '../../contract/images/oneclick-set.ts';
import type { SourceImage } from '../../contract/images/source-images.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { ARK } from '../../contract/service-addresses.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { nativeImage } from '../../platform/images.ts';
import { openChannels } from '../channels/index.ts';
import { createProduction } from '../providers/multi-link-image-provider/index.ts';
import type { ImageTransport } from '../providers/transport.ts';
import { create, type OneclickOptions, type OneclickSets } from './index.ts';
import type { LedgerEntry } from './ledger.ts';
import type { InputProduct } from './product-input.ts';
import type { SetRecord } from './set-record.ts';

export const JOB = 'a'.repeat(64);

type Options = Partial<OneclickOptions> & { request?: ImageTransport };

/** The sets of a project. Its requests reach the real services, or whoever plays them. */
export function openSetsOf(root: string, { request, ...options }: Options = {}) {
  // The same folder in which `addPayer` stores the key and the channel. With another one, neither
  // would be found.
  const state = join(root, 'runtime');
  const channels = openChannels({ root, state });
  const production = createProduction({ root, state, channels, imageDecoder: nativeImage, request });
  // Stands in for the real word check: one fixed word in a title gives a reason, and an empty
  // string means that nothing is forbidden.
  const forbiddenIn: OneclickOptions['forbiddenIn'] = ({ title }) =>
    title.includes('第一') ? '图片文案命中违禁词：第一' : '';
  return create({
    root,
    state,
    production,
    channels,
    // A default like the others here: `options` comes last, so a test can replace it. `request`
    // was taken out before and goes to production only.
    hasTextKey: async () => false,
    forbiddenIn,
    ...options,
  });
}

/** A project with a channel, and a product whose set is made from one photo. */
export async function testProject(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'oneclick-'));
  // Files that are still held for a moment can make the removal fail, so it is tried again.
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  await addPayer(root);
  const path = join(root, 'photo.png');
  const ground = { create: { width: 600, height: 600, channels: 3, background: '#88aacc' } } as const;
  writeFileSync(path, await sharp(ground).png().toBuffer());
  const sha256 = bytesDigest(readFileSync(path));
  const photo = { asset_id: 'photo', path, sha256, role: 'product_primary' } as SourceImage;
  // Both sizes can be read by `numericSpec`, so an image with both SKUs can get proportions: 1040
  // / 640 = 1.625.
  const skus = ['640ml', '1040ml'].map((value1, index) => ({ ...emptySku(`sku-${index + 1}`), value1 }));
  // Shared by both facts. The field of the second one, “用途”, makes it a usage fact, without which
  // no picture in use can be planned.
  const fact = { status: 'confirmed', source: '供应商' } as const;
  const preparation: PreparationRecord = {
    name: '玻璃保鲜盒',
    facts: [
      { id: 'f1', field: '材质', value: '高硼硅玻璃', ...fact },
      { id: 'f2', field: '用途', value: '冷藏水果、分装饭菜', ...fact },
    ],
  };
  const product: InputProduct = { preparation, form: { skus }, source_images: [photo] };
  writeFileSync(productFile(root), JSON.stringify(product));
  return { root, product, ...readers(root) };
}

/** An image channel with a key. */
export async function addPayer(root: string): Promise<void> {
  const channels = openChannels({ root, state: join(root, 'runtime') });
  await channels.storeKey('own', 'own-key');
  const channel = { id: 'own', name: '我的火山方舟', protocol: 'ark_seedream_5_flash' };
  await channels.change(async () => [{ ...channel, base_url: ARK.address, model: ARK.imagesModel }]);
}

const productFile = (root: string) => join(root, 'product.json');

/** Plans a set and makes one of its images. With the seller's agreement, it sends again what may have been paid. */
export async function makeSample(
  sets: OneclickSets,
  root: string,
  agreement: object = {},
): Promise<OneclickSet> {
  const product: InputProduct = JSON.parse(readFileSync(productFile(root), 'utf8'));
  const wish = { job_id: JOB, sample_requested: true };
  let set = await sets.dispatch('prepare', wish, sets.input(product));
  // `dispatch` returns before the work is done. Only after `wait` does `status` show what the run
  // has made, and the next condition needs that.
  const run = async (sent: object) => {
    const { set_id } = await sets.dispatch('run', wish, { sample_only: true, confirm_copy: false, ...sent });
    await sets.wait(set_id);
    set = await sets.status(wish);
  };
  // One that has no plan yet only gets it.
  if (set.slots.length === 0) await run(agreement);
  // After planning, the texts may still be unconfirmed. The agreement is then left out, and a set
  // that already has its sample gets no run at all.
  if (set.slots.length > 0 && !set.sample_done) await run(set.copy_confirmed ? agreement : {});
  return set;
}

/** What is on disk. */
function readers(root: string) {
  const folder = join(root, 'runtime/image-oneclick');
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
  return {
    storedSet: ({ set_id }: Pick<OneclickSet, 'set_id'>): SetRecord => read(`sets/${set_id}.json`),
    entries: () => Object.values<LedgerEntry>(read('ledger.json').entries),
  };
}
