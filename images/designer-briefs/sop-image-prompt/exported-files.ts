import { extname } from 'node:path';
import { PICTURE_EXTENSIONS } from '../../../contract/images/formats.ts';
import type { LocalPromptJob } from '../../../contract/images/image-prompt-form.ts';
import { KIND_NAMES } from '../../../contract/images/planned-image.ts';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import { PHOTO_ROLE_NAMES, type PhotoRole } from '../../../contract/products/photo-roles.ts';
import { photoId, photoOfSku, photosOf, showsProduct } from '../../../contract/products/photos.ts';
import { fileName } from './exported-photo-names.ts';

/** A planned product, or a draft that stands nowhere else. */
export type InstructedJob = LocalPromptJob | PlannedJob;
export type PlannedJob = Pick<JobView, 'id' | 'builder_id' | 'form' | 'assets'> &
  Required<Pick<JobView, 'preparation'>> & { local?: undefined };

/** A file that goes with an instruction. */
export interface ImagePromptMaterial {
  id: string;
  /** As the seller knows it. */
  name: string;
  /** What it is, such as 主照片. */
  category: string;
  /** Below the exported folder. It begins with the file's number, by which an instruction names it. */
  file: string;
  sha256: string;
  /** The SKUs that it shows. Without any, it shows the product in general. */
  sku_ids: string[];
  /** What the seller says of it. */
  note?: string;
  /** Whether it shows the product itself. Others show a style, or are no pictures. */
  shows_product: boolean;
  source: MaterialSource;
}

/** Where a file lies: in the folder of the job, in that of its listing, or in that of the draft. */
export interface MaterialSource {
  of: 'job' | 'listing' | 'draft';
  relative: string;
}

const PHOTOS = '素材/附件';
const LISTED = '素材/商品图片';
/** Only its name tells of a file in a draft what it is for. */
const STYLE = /参考|^风格|同行|竞品|别[人家]/;
/** It tells what the product costs. */
export const COST_SHEET = /报价|进价|成本|[价货]单|发票|合同/;
/** A photographed table. Nobody can draw a product from it, but a wristwatch isn't one. */
const WRITTEN = /(?<![手钟怀腕秒仪电])表(?:格|[^\p{L}]*\.)|尺[寸码]|参数|截图|说明书|清单|证书|报告/u;

/**
 * The files that belong to an instruction. Whoever gets them is a stranger: of a planned product, these are its pictures only.
 * Source tables and filled templates tell what it costs, and certificates are nobody else's business.
 */
export function listMaterials(job: InstructedJob): ImagePromptMaterial[] {
  const files = job.local ? draftFiles(job) : [...photos(job), ...listedImages(job)];
  return files.flatMap((listed, index) => {
    if (!listed) return [];
    const { folder, ...file } = listed;
    return [{ ...file, file: `${folder}/${fileName(index + 1, file)}` }];
  });
}

/** Whoever draws can open more formats than the program, such as the photos of phones. */
export function isPicture(file: string): boolean {
  return PICTURE_EXTENSIONS.includes(extname(file).slice(1).toLowerCase());
}

export type Listed = Omit<ImagePromptMaterial, 'file'> & { folder: string };

function draftFiles({ preparation: { attachments } }: LocalPromptJob): (Listed | null)[] {
  const showsIt = (name: string) => ![STYLE, WRITTEN, COST_SHEET].some(words => words.test(name));
  const hasPhotos = attachments.some(({ file, name }) => isPicture(file) && showsIt(name));
  return attachments.map(({ id, name, file, sha256 }) => {
    if (COST_SHEET.test(name)) return null;
    const shows_product = isPicture(file) && (showsIt(name) || !hasPhotos);
    const isStyle = isPicture(file) && !shows_product && STYLE.test(name);
    return {
      id,
      name,
      sha256,
      shows_product,
      folder: PHOTOS,
      sku_ids: [],
      category: isStyle ? PHOTO_ROLE_NAMES.style_reference : shows_product ? '照片' : '资料',
      source: { of: 'draft', relative: file },
    };
  });
}

/** Unused photos keep their number: the seller counts them when a note says “第 3 张”. */
function photos(job: PlannedJob): (Listed | null)[] {
  const photoOf = photoOfSku(job);
  const skus = job.form?.skus ?? [];
  return photosOf(job).map(photo => {
    const { name, sha256, relative = '', role = '' } = photo;
    if (role === 'unused') return null;
    const shown = skus
      .filter(
        ({ id }) => photoOf(id)?.id === photo.id || (showsProduct(photo) && photo.sku_ids?.includes(id)),
      )
      .map(({ id }) => id);
    return {
      id: photoId(photo),
      name,
      sha256,
      folder: PHOTOS,
      category: PHOTO_ROLE_NAMES[role as PhotoRole] ?? '照片',
      shows_product: showsProduct(photo),
      // Of a photo that shows all of them, this says nothing.
      sku_ids: shown.length < skus.length ? shown : [],
      source: { of: 'job', relative },
    };
  });
}

/** What the listing has beside the photos. */
function listedImages(job: PlannedJob): Listed[] {
  const known = new Set(job.preparation.attachments?.map(({ sha256 }) => sha256));
  const isNew = ({ category, sha256 }: DraftAsset) =>
    Object.hasOwn(KIND_NAMES, category) && !known.has(sha256);
  return (job.assets ?? []).filter(isNew).map(({ id, name, category, file, sha256 }) => ({
    id,
    name,
    sha256,
    folder: LISTED,
    shows_product: false,
    category: `现有${KIND_NAMES[category as keyof typeof KIND_NAMES]}`,
    sku_ids: job.form?.skus?.filter(({ image }) => image === id).map(sku => sku.id) ?? [],
    source: { of: 'listing', relative: file },
  }));
}
