import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import type { JobView, ListingJob } from '../../contract/products/listing-jobs.ts';
import { type StoreRecord, storeField } from '../../contract/stores.ts';
import { insideFolder, replaceFile } from '../../platform/files.ts';
import type { Host, Workbench } from '../collaborators.ts';
import { importFolder } from '../sop-api/draft.ts';
import { type Manifest, type ManifestImage, readImage, readManifest } from './manifest.ts';

type Surroundings = Workbench & Pick<Host, 'desktop' | 'resources'>;

export async function importChosenManifest(host: Surroundings): Promise<JobView | null> {
  const chosen = await host.desktop.chooseFiles({
    title: '选择商品准备清单',
    filters: [{ name: '商品准备清单', extensions: ['json'] }],
  });
  return chosen?.[0] ? importManifest(host, chosen[0]) : null;
}

/** Imports the sample that is delivered with the program. Without it, the seller chooses a manifest. */
export async function importSampleManifest(host: Surroundings): Promise<JobView | null> {
  const sample = join(host.resources, 'templates/sample-manifest.json');
  return existsSync(sample) ? importManifest(host, sample) : importChosenManifest(host);
}

async function importManifest({ jobs }: Workbench, path: string): Promise<JobView> {
  const { data, assets, requestId } = await readManifest(path);
  return jobs.prepare(requestId, {
    collect: materials => copyImages(assets, materials),
    fill: (job, draft) => fillDraft(jobs.invoke, data, job, draft),
  });
}

/** Copies one image at a time, because all together may be too large for the memory. */
async function copyImages(images: ManifestImage[], materials: string): Promise<void> {
  for (const image of images) {
    // `readImage` returns the bytes that it has checked. The file may change at any moment.
    await replaceFile(insideFolder(materials, image.relative), await readImage(image));
  }
}

async function fillDraft(
  invoke: Host['invoke'],
  manifest: Manifest,
  { materials_directory: folder = '' }: ListingJob,
  draft: Draft,
): Promise<void> {
  const { id, code } = draft;
  const { revision, form } = await importFolder(invoke, draft, folder);
  const stores = await invoke('stores.list').catch(() => []);
  const filled = { ...form, ...listingOf(manifest, code), ...targetOf(manifest, stores) };
  await invoke('builder.save', { id, revision, form: filled });
}

function listingOf({ title, skuDraft }: Manifest, code: string): DraftForm {
  return {
    title,
    spec1: '规格',
    spec2: '数量',
    skus: skuDraft.map(({ specification, quantityLabel, price, stock }, index) => ({
      id: randomUUID(),
      code: `${code}-${String(index + 1).padStart(2, '0')}`,
      value1: specification,
      value2: quantityLabel,
      price,
      stock,
      image: '',
    })),
  };
}

/** Without exactly one matching store, the draft gets none. The seller then chooses it in the draft. */
function targetOf({ store }: Manifest, stores: StoreRecord[]): DraftForm {
  const matching = stores.filter(record => store && storeField(record, '店铺后台名称') === store);
  const store_ids = matching.length === 1 ? matching.map(record => record.record_id) : [];
  return { store_id: store_ids[0] ?? '', store_ids };
}
