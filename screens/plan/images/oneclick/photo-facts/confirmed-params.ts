/*
 * Marks the photos, the SKU rows and both descriptions as confirmed in one go, whether or not the
 * seller has touched them.
 */
import { type ConfirmedIntake, INTAKE_VALUES } from '../../../../../contract/products/photo-recognition.ts';
import type { IntakeValues } from './intake-values.ts';

/** What the host gets when the seller confirms these values. */
export function confirmedParams({ images, rows, appearance, relations }: IntakeValues): ConfirmedIntake {
  // Of a row only its id and the `INTAKE_VALUES` go out, so `provenance` stays behind. An empty
  // `id` gives way to `ref_key`.
  return {
    images: images.map(({ ref_key, role, sku_ids, sku_manual_override }) => ({
      ref_key,
      role,
      sku_ids,
      confirmed: true,
      ...(sku_manual_override && { sku_manual_override }),
    })),
    // A SKU has exactly one name.
    sku_candidates: rows.map(row => ({
      id: row.id || row.ref_key,
      ...Object.fromEntries(INTAKE_VALUES.map(field => [field, row[field]])),
    })),
    sku_confirmed: true,
    product_metadata: {
      appearance: { value: appearance, confirmed: true },
      relations: { value: relations, confirmed: true },
    },
  };
}
