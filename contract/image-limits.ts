/** In bytes: 20 MB. */
export const LARGEST_IMAGE = 20 * 1024 * 1024;
/** The most images that can be added to a listing at once. */
export const MOST_IMAGES = 250;

/** The most photos that a new product can begin with. */
export const MOST_PHOTOS = 25;
/** All of them together, in bytes: 100 MB. */
export const LARGEST_PHOTOS = 100 * 1024 * 1024;
