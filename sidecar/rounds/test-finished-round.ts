/*
 * Fills a round for tests without any model. `createRound` makes it from the listing, then each
 * link gets a title and two stored versions for each image slot, and is saved as completed. Image
 * files are written before the record that names them.
 */
import { join } from 'node:path';
import type { SourceCapture } from '../../contract/rounds/frozen-source.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { replaceFile } from '../../platform/files.ts';
import type { Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { createRound } from './new-round.ts';
import { findRound, linksOf, type StoredLink, type StoredVersion, saveLink } from './records.ts';

export interface FinishedRound {
  parent_record_id: string;
  store_record_ids: string[];
  link_count: number;
  /** What the host lends of a prepared product. */
  _trusted_electron_capture?: SourceCapture;
  /** The content of an image file. Another shade is another image. */
  photo(shade: number): Promise<Buffer>;
  /** Of a link, by its number. */
  title?(link: number): string;
}

/** Each image can be replaced by this one. */
export const EARLIER_VERSION = 'earlier';

/** Writes a round whose links are complete, as if a model had made them. Returns its id. */
export async function writeFinishedRound(
  root: string,
  records: Records,
  { photo, title = usualTitle, ...order }: FinishedRound,
): Promise<string> {
  // The cast hides that the other members of a sidecar are absent: if `createRound` comes to use
  // `emit`, for instance, it fails here at run time and not in the type check.
  const sidecar = { root, records, script: () => ({}) } as Sidecar;
  const { plan_id } = records.change(() =>
    createRound({ ...order, request_key: records.nextId('finished-') }, sidecar),
  );
  for (const link of linksOf(records, findRound(records, { plan_id }))) {
    const text = title(link.display_index);
    const slots: StoredLink['images']['slots'] = [];
    for (const slot of link.images.slots) {
      // Shades run on from link to link: with five slots, slot 3 of link 2 gets (2 - 1) * 5 + 3 =
      // 8. With slots numbered from 1, shade 0 stays free for the earlier version.
      const shade = (link.display_index - 1) * link.images.slots.length + slot.display_index;
      const versions = [
        await writeVersion(root, EARLIER_VERSION, await photo(0)),
        await writeVersion(root, `image-${shade}`, await photo(shade)),
      ];
      const request = { ...slot.request, state: 'completed' } as const;
      slots.push({ ...slot, versions, current_version_id: `image-${shade}`, request });
    }
    const status = { status: 'completed', error: '' } as const;
    const version = { version_id: records.nextId('title-'), text, analysis: null };
    // `link` was read before the images were written, and is saved whole, so nothing else may
    // change it meanwhile. `left` is emptied along with the status, so that no SKU text still
    // waits for words.
    records.change(() =>
      saveLink(records, {
        ...link,
        title: {
          ...link.title,
          current_title: text,
          versions: [version],
          current_version_id: version.version_id,
          status,
        },
        images: { ...link.images, slots },
        sku: { ...link.sku, status, left: [] },
      }),
    );
  }
  return plan_id;
}

function usualTitle(link: number): string {
  // Exactly 30 characters for links 1 to 9. From link 10 on, the number is longer, and the cut
  // takes the last character, "子".
  return `第${link}款加厚陶瓷马克杯带盖勺大容量办公室家用早餐牛奶咖啡水杯子`.slice(0, 30);
}

async function writeVersion(root: string, version_id: string, bytes: Buffer): Promise<StoredVersion> {
  // Files are named by their content, so equal images share one file. The record keeps the path
  // relative to the root.
  const sha256 = bytesDigest(bytes);
  const path = `runtime/multi-link/${sha256}.png`;
  await replaceFile(join(root, path), bytes);
  return { version_id, source: 'model', sha256, path };
}
