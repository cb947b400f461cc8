/*
 * Sourcing settings that are answered as long as the seller hasn't saved any.
 */
import type { SourcingSettings } from '../../contract/sourcing/preview.ts';

export const FIRST_SETTINGS: SourcingSettings = {
  multiplier: 2,
  image_mode: null,
  filters: { onlyDropship: false, minPrice: null, maxPrice: null, shippingHours: null },
};
