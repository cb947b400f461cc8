import { join } from 'node:path';
import { IMAGES_OF_LINK, MOST_LINKS } from '../contract/rounds/state.ts';
import { bytesDigest } from '../platform/digest.ts';
import { replaceFile } from '../platform/files.ts';
import { openRecords, type Records } from '../sidecar/database.ts';
import { createRound } from '../sidecar/rounds/new-round.ts';
import {
  findRound,
  linksOf,
  type StoredLink,
  type StoredVersion,
  saveLink,
} from '../sidecar/rounds/records.ts';
import type { Sidecar } from '../sidecar/sidecar.ts';
import { listProduct } from '../tests/setup/listed-product.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';

const SKUS = 100;

/** Each image can be replaced by this one. */
export const EARLIER_VERSION = 'earlier';

/**
 * Writes a finished round of ten links, each with ten images and 100 SKUs, into a project folder that no program uses yet.
 * Returns its id.
 */
export async function writeFullRound(root: string, store: string): Promise<string> {
  const record = await listProduct(root, {
    title: '折叠收纳箱家用大容量衣物整理箱',
    stores: [store],
    photos: [{ name: '正面.png', bytes: await photo(0) }],
    skus: Array.from({ length: SKUS }, (_, index) => ({
      ...{ code: `BOX-${index + 1}`, value1: `${index + 10}升`, value2: '', price: 39.9, stock: 500 },
    })),
  });
  const records = await openRecords(join(root, 'runtime/app.db'));
  const sidecar = { root, records, script: () => ({}) } as Sidecar;
  const order = {
    ...{ parent_record_id: record, store_record_ids: [store], link_count: MOST_LINKS },
    request_key: 'bench',
  };
  const { plan_id } = records.change(() => createRound(order, sidecar));
  for (const link of linksOf(records, findRound(records, { plan_id }))) {
    const finished = await finish(root, link, records);
    records.change(() => saveLink(records, finished));
  }
  records.close();
  return plan_id;
}

async function finish(root: string, link: StoredLink, records: Records): Promise<StoredLink> {
  const completed = { status: 'completed', error: '' } as const;
  const text = `第${link.display_index}个折叠收纳箱家用大容量衣物整理箱`;
  const title = { version_id: records.nextId('title-'), text, analysis: null };
  const earlier = await writeVersion(root, EARLIER_VERSION, 0);
  const slots = [];
  for (const slot of link.images.slots) {
    const shade = (link.display_index - 1) * IMAGES_OF_LINK + slot.display_index;
    const version = await writeVersion(root, `image-${shade}`, shade);
    slots.push({
      ...slot,
      versions: [earlier, version],
      current_version_id: version.version_id,
      request: { ...slot.request, state: 'completed' as const },
    });
  }
  return {
    ...link,
    title: {
      ...link.title,
      current_title: text,
      versions: [title],
      current_version_id: title.version_id,
      status: completed,
    },
    images: { ...link.images, slots },
    sku: { ...link.sku, status: completed, left: [] },
  };
}

async function writeVersion(root: string, version_id: string, shade: number): Promise<StoredVersion> {
  const bytes = await photo(shade);
  const sha256 = bytesDigest(bytes);
  const path = `runtime/multi-link/${sha256}.png`;
  await replaceFile(join(root, path), bytes);
  return { version_id, source: 'model', sha256, path };
}

/** Photos with other shades are other files. */
async function photo(shade: number): Promise<Buffer> {
  return Buffer.from((await testPhoto('photo.png', { shade })).data, 'base64');
}
