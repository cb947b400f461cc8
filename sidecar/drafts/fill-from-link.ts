import { extname } from 'node:path';
import { marketplacePicture } from '../../contract/images/marketplace-pictures.ts';
import { MOST_SKUS } from '../../contract/limits.ts';
import {
  categoryNames,
  type Draft,
  type DraftAsset,
  type DraftForm,
  type DraftWithImages,
} from '../../contract/listings/drafts.ts';
import type {
  BuilderLinkPreview,
  LinkConsent,
  LinkPreviewOrder,
} from '../../contract/listings/link-preview.ts';
import { PayloadError, requiredText } from '../../contract/payload.ts';
import { type FaultyFile, faultSentences } from '../../contract/products/photo-fault.ts';
import { PREVIEW_EXPIRED } from '../../contract/recognized-messages.ts';
import { type Photo, readPhoto, UnusableFile } from '../../platform/photo.ts';
import { downloadPicture, NOT_FETCHED } from '../../platform/picture-download.ts';
import { keepPreview } from '../../platform/preview-tokens.ts';
import { now } from '../clock.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { isCategory } from './category-rules.ts';
import { emptyForm } from './empty-form.ts';
import { copyFiles } from './image-copies.ts';
import { imageFolder } from './image-files.ts';
import { queueDownload, queueImageWork } from './image-queue.ts';
import { newAsset } from './images.ts';
import { findDraft, findEditable, findRevision, listedDrafts, reviseDraft } from './records.ts';
import { type GoodsPicture, goodsContent } from './taken-from-page.ts';

/** A listing is filled with a product of the marketplace, after the seller has seen what it would get. */
export const linkCommands = {
  'builder.link_preview': previewLink,
  'builder.link_apply': fillDraft,
} satisfies Answers;

interface ShownProduct extends Omit<BuilderLinkPreview, 'token'> {
  draft: string;
  pictures: GoodsPicture[];
  /** The addresses of pictures that could not be had. The seller has been told, so they hold up the next try no more. */
  missing: Set<string>;
  /** In milliseconds since the epoch. */
  expires: number;
}

/** Some pages take ten minutes to read, so the seller does something else and comes back later. */
const SHOWN_FOR_MS = 60 * 60_000;
/** For all pictures together. The page waits longer. */
const DOWNLOAD_LIMIT_MS = 5 * 60_000;

const shownProducts = new Map<unknown, ShownProduct>();

/** The seller may have edited the draft while the page was read. */
function previewLink(order: LinkPreviewOrder, sidecar: Sidecar): BuilderLinkPreview {
  const draft = findEditable(sidecar.records, requiredText(order, 'id'));
  const { goods } = order;
  const source_goods_id = requiredText(goods, 'goodsID');
  const count = goods.skus?.length ?? 0;
  if (count > MOST_SKUS)
    throw refuse(`这个商品有 ${count} 个SKU，一个商品最多 ${MOST_SKUS} 个，不能填入`, 'too_many_skus');
  const { form, pictures, warnings } = goodsContent(goods);
  const preview = {
    revision: draft.revision,
    source_id: source_goods_id,
    source_goods_id,
    form: { ...form, ...knownCategory(source_goods_id, draft, sidecar) },
    assets: pictures.map(({ category, url }) => ({ category, url })),
    warnings,
  };
  const expires = now(sidecar).getTime() + SHOWN_FOR_MS;
  const shown = { ...preview, draft: draft.id, pictures, missing: new Set<string>(), expires };
  return { token: keepPreview(shownProducts, shown), ...preview };
}

/** The category that the same product already has in this draft, or else in the newest one. */
function knownCategory(
  goodsId: string,
  draft: Draft,
  { records, categories }: Sidecar,
): Pick<DraftForm, 'category1' | 'category2' | 'category3'> {
  const same = listedDrafts(records).filter(({ source_goods_id }) => source_goods_id === goodsId);
  const earlier = same.map(({ id }) => id).toReversed();
  const ids = earlier.includes(draft.id) ? [draft.id, ...earlier] : earlier;
  const known = ids
    .values()
    .map(id => categoryNames(findDraft(records, id).form))
    .find(names => isCategory(names, categories));
  const [category1 = '', category2 = '', category3 = ''] = known ?? [];
  return { category1, category2, category3 };
}

/**
 * Replaces what the draft has as soon as all pictures are here. When some can't be had, the seller reads which, and the draft
 * stays as it is. The next try does without them if they still fail.
 */
async function fillDraft(consent: LinkConsent, sidecar: Sidecar): Promise<DraftWithImages> {
  const { root, records } = sidecar;
  const { revision, token, confirm } = consent;
  const { id } = findRevision(records, requiredText(consent, 'id'), revision);
  if (confirm !== true) throw new PayloadError('请先确认填入商品资料');
  const shown = shownProducts.get(token);
  if (shown?.draft !== id || shown.expires < now(sidecar).getTime())
    throw refuse(`${PREVIEW_EXPIRED}，请重新读取商品`, 'preview_expired');

  const { pictures } = shown;
  const faults = new Map<string, string>();
  const signal = AbortSignal.timeout(DOWNLOAD_LIMIT_MS);
  const fetchPhoto = async (url: string): Promise<Photo | undefined> => {
    try {
      const bytes = await downloadPicture(url, { secured: marketplacePicture, signal });
      return await queueImageWork(() => readPhoto(bytes));
    } catch (error) {
      if (!(error instanceof UnusableFile)) throw error;
      faults.set(url, error.fault);
    }
  };
  const urls = pictures.map(({ url }) => url);
  const save = (copies: (Omit<DraftAsset, 'id' | 'category'> | undefined)[]): DraftWithImages => {
    const filled = records.change(() => {
      const draft = findRevision(records, id, revision);
      const missing = pictures.filter((_, index) => !copies[index]);
      const left_out = leftOut(
        shown,
        missing.map(({ name, url }) => ({ name, url, fault: faults.get(url) ?? '' })),
      );
      const images = pictures.flatMap(({ category, name, skus }, index) => {
        const copy = copies[index];
        if (!copy) return [];
        const image = { ...copy, category, name: name + extname(copy.file) };
        return { skus, asset: newAsset(image, records) };
      });
      const content = {
        assets: images.map(({ asset }) => asset),
        form: filledForm(draft.form, shown.form, images),
      };
      return { ...reviseDraft(records, withoutOldProduct(draft, shown), content), left_out };
    });
    shownProducts.delete(token);
    return filled;
  };
  return copyFiles(urls, fetchPhoto, imageFolder(root, id), save, queueDownload);
}

/** Says which pictures can't be had. Refuses when the seller doesn't know about one of them yet. */
function leftOut({ pictures, missing }: ShownProduct, faulty: (FaultyFile & { url: string })[]): string[] {
  // Without a connection, the draft would lose its images and get none.
  const nothingCame = faulty.length === pictures.length;
  if (nothingCame && faulty.some(({ fault }) => fault === NOT_FETCHED))
    throw refuse('图片没有下载成功，商品资料没有更改。请检查网络，稍后再次填入', 'offline');
  const reasons = faultSentences(faulty);
  const isKnown = faulty.every(({ url }) => missing.has(url));
  for (const { url } of faulty) missing.add(url);
  if (isKnown) return reasons;
  const next = '商品资料没有更改。再次填入时，仍不能用的图片不会带入';
  throw refuse(`${reasons.join('；')}。${next}`, 'missing_pictures');
}

/** What was said about the product before it was replaced. */
function withoutOldProduct(draft: Draft, { source_goods_id, form }: ShownProduct): Draft {
  return {
    ...draft,
    source_goods_id,
    source_attributes: form.attributes ?? [],
    source_category: null,
    dimension_notices: [],
    copy_notices: [],
    copy_title_pending: false,
    folder_batches: [],
  };
}

/** Only stores and publish date stay: everything else may be true of the old product alone. */
function filledForm(
  { store_id = '', store_ids = [], publish_date = '' }: DraftForm,
  form: ShownProduct['form'],
  images: { skus: string[]; asset: DraftAsset }[],
): DraftForm {
  const imageOf = new Map(images.flatMap(({ skus, asset }) => skus.map(id => [id, asset.id])));
  const skus = form.skus?.map(sku => ({ ...sku, image: imageOf.get(sku.id) ?? '' }));
  return { ...emptyForm(), ...form, store_id, store_ids, publish_date, skus };
}
