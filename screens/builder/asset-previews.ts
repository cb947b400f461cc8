import type { DraftAsset } from '../../contract/listings/drafts.ts';
import { invokeInBackground } from '../kit/command.ts';

/** An image and its file. With another file, it must be read again. */
type AssetFile = Pick<DraftAsset, 'id' | 'file'>;

/** The address of an image; null when it can't be shown, undefined until that is known. */
export type PreviewAddress = string | null | undefined;

/** The small images of one draft. All its thumbnails share them. They are dropped with the last thumbnail. */
interface DraftPreviews {
  thumbnails: Set<() => void>;
  addresses: Map<string, PreviewAddress>;
}

const MOST_AT_ONCE = 4;
const SHOWN_ADDRESS = /^(?:data|https?):/;

const drafts = new Map<string, DraftPreviews>();
const waiting: { draft: string; asset: AssetFile; previews: DraftPreviews }[] = [];
let reading = 0;

/** Reads an image for a thumbnail, unless it is known. Returns the function to call when the thumbnail closes. */
export function watchPreview(draft: string, asset: AssetFile, changed: () => void): () => void {
  const previews = drafts.get(draft) ?? { thumbnails: new Set(), addresses: new Map() };
  drafts.set(draft, previews);
  previews.thumbnails.add(changed);
  const key = fileKey(asset);
  // An image that failed before is tried again.
  if (!previews.addresses.has(key) || previews.addresses.get(key) === null) {
    previews.addresses.set(key, undefined);
    waiting.push({ draft, asset, previews });
    readNext();
  }
  return () => {
    previews.thumbnails.delete(changed);
    if (previews.thumbnails.size === 0) drafts.delete(draft);
  };
}

export function previewAddress(draft: string, asset: AssetFile): PreviewAddress {
  return drafts.get(draft)?.addresses.get(fileKey(asset));
}

function readNext(): void {
  while (reading < MOST_AT_ONCE) {
    const next = waiting.shift();
    if (!next) return;
    const { draft, asset, previews } = next;
    if (previews.thumbnails.size === 0) continue;
    reading += 1;
    const answered = (address: string | null) => {
      reading -= 1;
      previews.addresses.set(fileKey(asset), address && SHOWN_ADDRESS.test(address) ? address : null);
      for (const changed of previews.thumbnails) changed();
      readNext();
    };
    invokeInBackground('builder.preview', { id: draft, asset_id: asset.id }).then(answered, () =>
      answered(null),
    );
  }
}

function fileKey({ id, file }: AssetFile): string {
  return `${id}|${file}`;
}
