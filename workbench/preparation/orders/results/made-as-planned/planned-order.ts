import type { Payload } from '../../../../../contract/commands/index.ts';
import { type ImageSlot, KIND_NAMES } from '../../../../../contract/images/planned-image.ts';
import { isRecord } from '../../../../../contract/payload.ts';
import type {
  DeliveredAsset,
  ImageReview,
  ProductionInput,
} from '../../../../../contract/products/orders.ts';
import { same } from '../../../../../platform/digest.ts';
import { refuse } from '../../../../../platform/refusal.ts';

/** An image with what was planned for it. */
export interface PlannedImage {
  slot: ImageSlot;
  image: DeliveredAsset;
}

/** The parts of an order that its receipt repeats, each with the refusal of another one. */
export type RepeatedParts = readonly [part: keyof ProductionInput, refusal: string][];

/** Fails when the receipt was made for another plan. */
export function requireSameParts(receipt: Payload, order: ProductionInput, parts: RepeatedParts): void {
  for (const [part, refusal] of parts) if (!has(receipt, { [part]: order[part] })) throw refuse(refusal);
}

/** Whether somebody has compared this very image with the product, and it has passed. */
export function hasPassed(review: unknown, asset_sha256: string): boolean {
  return has<ImageReview>(review, { passed: true, anchor_verified: true, asset_sha256 });
}

/** Whether a record of outside has these values. Null is the same as no value. `Fields` are those that such a record has. */
export function has<Fields extends object = Payload>(
  record: unknown,
  values: Partial<Record<keyof Fields, unknown>>,
): record is Payload {
  return (
    isRecord(record) &&
    Object.entries(values).every(([key, value]) => same(record[key] ?? null, value ?? null))
  );
}

export function nameOf({ kind, order }: Pick<DeliveredAsset, 'kind' | 'order'>): string {
  return `${kind === 'qualification' ? '资质图' : KIND_NAMES[kind]}第${order}张`;
}
