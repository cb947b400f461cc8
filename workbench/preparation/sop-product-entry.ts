/*
 * Turns what the seller has previewed and uploaded into one request to create a product. `source`
 * and `templatePreview` ask the sidecar and keep the result in memory under a token, and `start`
 * later exchanges the tokens for the kept records. It then checks the mode, the photo notes, the
 * photo bytes and the receipt, stores the photos and calls `startPlan`. Names, notes and paths of
 * the photos travel as separate lists, matched by position, so their order must stay the same
 * throughout.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import { imageFormat } from '../../contract/images/formats.ts';
import { LARGEST_PHOTOS, MOST_PHOTOS } from '../../contract/limits.ts';
import { asText, isFilled, isRecord } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { ProductReference } from '../../contract/products/marketplace-product.ts';
import type {
  EntryPhoto,
  EntryPhotoNotes,
  ImagePlanStart,
  PhotoPart,
  PlanStart,
  SourcePreview,
  TemplatePreview,
} from '../../contract/products/plan-start.ts';
import type { ProductTemplate, UploadedFile } from '../../contract/products/template.ts';
import type { ProductSource, SourceOrder } from '../../contract/skus/source-tables.ts';
import { isPhotoRole } from '../../images/design/photos/photo-role-ranks.ts';
import { depictedOf } from '../../images/design/photos/sop-source-images.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { insideFolder, replaceFile, whenFree } from '../../platform/files.ts';
import { readPhoto } from '../../platform/photo.ts';
import { keepPreview } from '../../platform/preview-tokens.ts';
import { refuse } from '../../platform/refusal.ts';
import { uploadedBytes } from './files/photo-formats.ts';
import { entryFolder, handedPhotoPath, takePhotoPart } from './files/photos-of-new-product.ts';
import type { StartRequest } from './plan-stage/new-product/index.ts';
import { verifyEntryReceipt } from './sop-product-intake/index.ts';

interface Surroundings {
  /** The project root. */
  root: string;
  invoke: {
    (type: 'builder.sop_sources', order: SourceOrder): Promise<object>;
    (type: 'builder.product_template', file: UploadedFile): Promise<ProductTemplate>;
  };
  /** Creates the product and its plan. */
  startPlan(body: StartRequest): Promise<ProductView>;
  /** The references that the seller has looked at. */
  references: { get(token: string): ProductReference };
}

/** A source or a template that the seller has looked at. */
interface Preview {
  /**
   * An entry has either a source, or a template with its file. Both kinds share one map, so a
   * token used for the wrong kind finds no matching field and is refused like an expired one.
   */
  source?: ProductSource;
  template?: ProductTemplate;
  file?: UploadedFile;
}

interface UploadedPhoto {
  bytes: Buffer;
  /**
   * Computed from the bytes that were read, also for a photo that was handed over before, and not
   * copied from the request.
   */
  sha256: string;
  /** Where it is already, when it was handed over before. */
  path?: string;
}

/**
 * Typed as unknown so that `includes` takes unchecked input, while `satisfies` still checks the
 * entries.
 */
const START_MODES: unknown[] = ['blank', 'system_default', 'from_existing'] satisfies ImagePlanStart[];

/** Creates products from what the seller has looked at before: a source, a template or a reference, and photos. */
export function create({ root, invoke, startPlan, references }: Surroundings) {
  // Lives only as long as this object, so tokens mean nothing to another one. Keys are unknown
  // because `start` looks up tokens from the request unchecked, even missing ones.
  const previews = new Map<unknown, Preview>();
  return { source, start, templatePreview, takePhoto: (part: PhotoPart) => takePhotoPart(root, part) };

  /** Without a token, the search has not led to one product. The answer then says what is missing. */
  async function source(request: Payload): Promise<SourcePreview | ProductSource> {
    // `product_entry` comes after the request's fields so that the caller can't override it.
    const found: ProductSource = {
      ...(await invoke('builder.sop_sources', { ...request, product_entry: true })),
    };
    if (!found.source_path) return found;
    const images: SourcePreview['images'] = [];
    for (const path of found.image_paths ?? []) {
      const bytes = await whenFree(path, () => readFile(path));
      images.push({ name: basename(path), kind: 'image', source: true, data: bytes.toString('base64') });
    }
    const { name, sku_count, source_url, product_keys, warnings } = found;
    // The seller gets a selection of fields and the pictures. The whole record stays under the
    // token, and `start` passes it on with fields that aren't listed here.
    return {
      token: keepPreview(previews, { source: found }),
      name,
      sku_count,
      source_url,
      product_keys,
      warnings,
      images,
    } satisfies SourcePreview;
  }

  async function templatePreview(file: UploadedFile): Promise<TemplatePreview> {
    const template = await invoke('builder.product_template', file);
    // A template with faults gets a token, too, so its preview can be shown; `start` is what
    // refuses it.
    return { ...template, token: keepPreview(previews, { template, file }) };
  }

  async function start(request: PlanStart): Promise<ProductView> {
    const { name, source_token, template_token, reference_token, attachments = [] } = request;
    // Everything that can refuse the request comes before `storePhotos`, so that a refused start
    // stores no photos. Keep new checks above that call.
    const mode = modeOf(request);
    const reference = reference_token ? references.get(reference_token) : null;
    const { source } = previews.get(source_token) ?? {};
    const { template, file } = previews.get(template_token) ?? {};
    if (template_token && !template?.valid)
      throw refuse('模板预览已过期或仍有格式问题，请重新上传；原资料保留');
    if (source_token && !source) throw refuse('来源预览已过期，重新读取后继续；已填写内容保留');
    // With a source the name may stay blank, because the body then takes the name of the source.
    if (!source && !isFilled(name)) throw refuse('请填写商品名称', 400);
    const request_id = asText(request.request_id);
    const folder = entryFolder(root, request_id);
    // The default above applies only to undefined, so null and other values that aren't lists end
    // here, before `map` is called on them.
    if (!Array.isArray(attachments) || attachments.length > MOST_PHOTOS)
      throw refuse(`最多添加 ${MOST_PHOTOS} 张图片，请减少图片`, 400);

    const notes = attachments.map(imageMeta);
    const photos = await readPhotos(attachments, ({ sha256 }) =>
      handedPhotoPath(root, request_id, asText(sha256)),
    );
    // The receipt is compared with the digests of the bytes just read, so it holds only for these
    // very photos.
    const digests = photos.map(({ sha256 }) => sha256);
    const intake_receipt = verifyEntryReceipt(request.intake_receipt, digests);
    const { content, confirmed_params } = request;
    const shared: StartRequest = {
      reference_names: notes.map(note => note.name),
      // The receipt knows the SKUs better: the seller has confirmed them there.
      reference_images: intake_receipt ? notes.map(note => ({ ...note, sku_ids: [] })) : notes,
      ...mode,
      content,
      intake_receipt,
      confirmed_params,
    };
    const { materials = '', reference_strategy, directions } = request;
    // `shared` is spread last and therefore replaces fields of the same name in the source, even
    // where its own value is undefined. Materials, template and reference are used only without a
    // source.
    const body: StartRequest = source
      ? { ...source, name: isFilled(name) ? name : source.name, ...shared }
      : {
          name,
          materials,
          ...(file && { template_file: file }),
          reference,
          reference_strategy,
          directions,
          ...shared,
          // Started twice, it is still one product.
          external_request_id: `product-entry-${request_id}`,
        };
    // They stay after a failure: another start of the same product may need them.
    const reference_paths = await storePhotos(folder, photos);
    return startPlan({ ...body, reference_paths });
  }
}

/** How the product's first image plan begins. */
function modeOf(request: PlanStart): StartRequest {
  const { image_plan_start, image_system_version, origin_product_id, origin_plan_id } = request;
  // An empty string counts as no choice, too, which is why this isn't `??`.
  const start = image_plan_start || 'system_default';
  if (!START_MODES.includes(start)) throw refuse('请重新选择图片规划从哪里开始', 400);
  const isCopied = start === 'from_existing';
  if (
    isCopied &&
    !(/^[0-9a-f]{64}$/.test(asText(origin_product_id)) && /^[\w-]{1,120}$/.test(asText(origin_plan_id)))
  )
    throw refuse('请重新选择要沿用的图片规划', 400);
  // The origin ids are checked and passed on only when a plan is copied; in the other modes they
  // are dropped. The version is left out unless it is the number 2.
  const mode: StartRequest = { image_plan_start: start };
  if (image_system_version === 2) mode.image_system_version = image_system_version;
  return isCopied ? { ...mode, origin_product_id, origin_plan_id } : mode;
}

/** What the seller says about a photo. */
function imageMeta(photo: unknown): EntryPhotoNotes {
  // Only a missing `sku_ids` becomes an empty list; null is refused below. What remains in `marks`
  // goes to `depictedOf` and holds the override flags.
  const { name, ref_key, role, sku_ids = [], ...marks } = isRecord(photo) ? photo : {};
  const known = role || 'style_reference';
  if (!isPhotoRole(known)) throw refuse('图片用途无效，请重新标记真实产品或风格参考', 400);
  if (!Array.isArray(sku_ids) || !sku_ids.every(isFilled)) throw refuse('图片关联的SKU无效，请重新选择', 400);
  const notes: EntryPhotoNotes = {
    name: asText(name),
    role: known,
    sku_ids: [...new Set(sku_ids)],
    ...depictedOf(marks),
  };
  if (asText(ref_key)) notes.ref_key = asText(ref_key);
  // Only a real true counts, not 1 or "true". Otherwise the key is left out instead of being set
  // to false.
  if (marks.manual_override === true) notes.manual_override = true;
  if (marks.sku_manual_override === true) notes.sku_manual_override = true;
  return notes;
}

/** `find` tells where a photo is that was handed over before. */
async function readPhotos(
  attachments: EntryPhoto[],
  find: (photo: EntryPhoto) => Promise<string>,
): Promise<UploadedPhoto[]> {
  const photos: UploadedPhoto[] = [];
  for (const [index, photo] of attachments.entries()) {
    // Data wins over a digest. An empty data string is still an upload, so it isn't looked up
    // among the photos handed over before.
    const path = photo.data === undefined && photo.sha256 ? await find(photo) : undefined;
    const bytes = path ? await readFile(path) : uploadedBytes(photo.data);
    if (!bytes) throw refuse(`第 ${index + 1} 张图片没有传完整，请重新添加`, 400);
    photos.push({ bytes, sha256: bytesDigest(bytes), path });
  }
  // The total is checked before any single photo is examined, so six photos of 18,000,000 bytes
  // fail for their sum of 108,000,000 without being opened first.
  if (photos.reduce((sum, { bytes }) => sum + bytes.length, 0) > LARGEST_PHOTOS)
    throw refuse('参考图片超过大小范围', 400);
  // Those that were handed over before were judged then.
  for (const [index, { bytes, path }] of photos.entries())
    if (!path) await readPhoto(bytes, `第${index + 1}张图片`);
  return photos;
}

/** Returns the path of each photo. The same photo twice is one file. */
async function storePhotos(folder: string, photos: UploadedPhoto[]): Promise<string[]> {
  const paths: string[] = [];
  for (const { bytes, sha256, path } of photos) {
    // The name comes from the digest and the format found in the bytes, so 正面.PNG is stored under
    // its digest with the ending png. `readPhotos` must have examined the bytes before.
    const place = path ?? insideFolder(folder, `${sha256}.${imageFormat(bytes)?.extensions[0]}`);
    // A photo handed over before stays where it is. One that is attached twice gives the same path
    // twice, which keeps the paths in step with the notes.
    if (!path) await replaceFile(place, bytes);
    paths.push(place);
  }
  return paths;
}
