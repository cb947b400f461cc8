import { join } from 'node:path';
import { MOST_ROUND_LINKS } from '../contract/limits.ts';
import { openRecords } from '../sidecar/database.ts';
import { writeFinishedRound } from '../sidecar/rounds/test-finished-round.ts';
import { listProduct } from '../tests/setup/listed-product.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';

const SKUS = 100;

/**
 * Writes a finished round of ten links, each with ten images and 100 SKUs, into a project folder that no program uses yet.
 * Returns its id.
 */
export async function writeFullRound(root: string, store: string): Promise<string> {
  const parent_record_id = await listProduct(root, {
    title: '折叠收纳箱家用大容量衣物整理箱',
    stores: [store],
    photos: [{ name: '正面.png', bytes: await photo(0) }],
    skus: Array.from({ length: SKUS }, (_, index) => ({
      code: `BOX-${index + 1}`,
      value1: `${index + 10}升`,
      value2: '',
      price: 39.9,
      stock: 500,
    })),
  });
  const records = await openRecords(join(root, 'runtime/app.db'));
  const round = { parent_record_id, store_record_ids: [store], link_count: MOST_ROUND_LINKS, photo };
  const plan_id = await writeFinishedRound(root, records, round);
  records.close();
  return plan_id;
}

/** Photos with other shades are other files. */
async function photo(shade: number): Promise<Buffer> {
  return Buffer.from((await testPhoto('photo.png', { shade })).data, 'base64');
}
