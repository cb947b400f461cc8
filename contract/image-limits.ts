const MEGABYTE = 1024 * 1024;

/** In megabytes, as the seller reads it, and in bytes. */
export const LARGEST_IMAGE_MB = 20;
export const LARGEST_IMAGE = LARGEST_IMAGE_MB * MEGABYTE;
/** The most images that can be added to a listing at once. */
export const MOST_IMAGES = 250;

/** The most files that a product keeps while it is prepared. The seller can't remove them. */
export const MOST_PRODUCT_FILES = 30;

/** In pixels, of the shorter side. */
const SMALL_PHOTO = 400;

/** Whether images for a listing turn out poor when they are made from this photo. */
export function isSmallPhoto({ width, height }: { width: number; height: number }): boolean {
  return Math.min(width, height) < SMALL_PHOTO;
}

/** The most photos that a new product can begin with. */
export const MOST_PHOTOS = 25;
/** All of them together, likewise. */
export const LARGEST_PHOTOS_MB = 100;
export const LARGEST_PHOTOS = LARGEST_PHOTOS_MB * MEGABYTE;

/** The most detail images of a listing whose images nobody has planned. */
export const MOST_DETAILS = 15;
/** The unit of a quantity, such as "个", in characters. */
export const LONGEST_UNIT = 16;
