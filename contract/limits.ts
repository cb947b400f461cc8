/** What a seller can have, choose or type at most. Limits that only one module knows stand there. */

import type { MarketingKind } from './marketing.ts';

export const MEGABYTE = 1024 * 1024;

// Products and their listings. Texts are counted in characters.

export const MOST_SKUS = 100;
export const LONGEST_SPEC_VALUE = 30;
export const LONGEST_TITLE = 200;
/** What the title of a planned listing has exactly. */
export const TITLE_LENGTH = 30;
/** In yuan. A lower price may be a typing error, so the seller has to approve it. */
export const LOW_PRICE = 3;
export const MOST_SELLING_POINTS = 5;
/** The unit of a quantity, such as "个". */
export const LONGEST_UNIT = 16;

// Photos and images

/** In megabytes, as the seller reads it, and in bytes. */
export const LARGEST_IMAGE_MB = 20;
export const LARGEST_IMAGE = LARGEST_IMAGE_MB * MEGABYTE;
/** Those that can be added to a listing at once. */
export const MOST_IMAGES = 250;
/** Those that a new product can begin with, and all of them together. */
export const MOST_PHOTOS = 25;
export const LARGEST_PHOTOS_MB = 100;
export const LARGEST_PHOTOS = LARGEST_PHOTOS_MB * MEGABYTE;
/** The files that a product keeps while it is prepared. The seller can't remove them. */
export const MOST_PRODUCT_FILES = 30;
/** The detail images of a listing whose images nobody has planned. */
export const MOST_DETAILS = 15;
/** How often an image is made again by itself, or because the seller wants it. */
export const MOST_RETRIES = 2;
/** Why the seller wants another image. */
export const LONGEST_REASON = 500;

// Finished photos

export const MATERIAL_LIMITS = {
  width: { least: 200, most: 4000 },
  height: { least: 200, most: 4000 },
  quality: { least: 40, most: 95 },
} as const satisfies Record<string, { least: number; most: number }>;
export const LONGEST_WATERMARK = 60;

// Instructions for whoever makes images

export const LONGEST_BRIEF_TEXT = 100_000;
export const LARGEST_BRIEF_NUMBER = 50_000;
export const LONGEST_BRIEF_NAME = 500;
/** In Unicode code points. Image tools take no longer texts. */
export const LONGEST_INSTRUCTION = 2000;

// Offers of 1688 that are read in one batch

export const MOST_OFFERS_AT_ONCE = 20;

// How often a failed publication can be tried again by itself

export const MOST_PUBLISHING_RETRIES = 3;

// Rounds: the listings that are made from one product, and the stores that they are for

export const MOST_ROUND_LINKS = 10;
export const MAX_ROUND_STORES = 5;
/** How many main images a link has. */
export const IMAGES_OF_LINK = 10;

// Stores and discounts

/** The name of a group of stores. */
export const LONGEST_GROUP = 30;
export const LONGEST_ACTIVITY_NAMES: Record<MarketingKind, number> = {
  full: 80,
  promotion: 80,
  coupon: 20,
  new_customer: 80,
  repurchase: 15,
};
export const LONGEST_ACTIVITY_NOTE = 15;

// How large the program is shown, in percent

export const SMALLEST_DISPLAY = 80;
export const LARGEST_DISPLAY = 120;
export const DISPLAY_STEP = 5;

// Files for the assistant: each, and all of a message together

export const MOST_ATTACHMENTS = 5;
export const LARGEST_ATTACHMENT_MB = 10;
export const LARGEST_ATTACHMENTS_MB = 20;
