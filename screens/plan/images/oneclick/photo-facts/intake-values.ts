import {
  INTAKE_VALUES,
  type IntakeValue,
  IS_CONFIRMABLE,
  type ReceiptPhoto,
  type ReceiptSku,
  type RecognizedIntake,
} from '../../../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../../../contract/products/photo-roles.ts';
import { isMainPhoto } from '../../../../../contract/products/photos.ts';

/** What was recognised, as the seller corrects and confirms it. */
export interface IntakeValues {
  images: UsedPhoto[];
  rows: ReceiptSku[];
  appearance: string;
  /** How the sizes of the product's parts compare. */
  relations: string[];
}

export interface UsedPhoto extends ReceiptPhoto {
  role: PhotoRole;
  sku_ids: string[];
  /** The seller has chosen the role. */
  confirmed?: boolean;
}

/** Where a row keeps what was recognised. */
const RECOGNIZED: Record<IntakeValue, keyof ReceiptSku['provenance']> = {
  source_specification: 'specification',
  source_quantity: 'quantity',
  source_unit: 'unit',
  depicted_quantity: 'depicted_quantity',
  depicted_unit: 'depicted_unit',
};

export function valuesOf({ images, sku_candidates, appearance, relations }: RecognizedIntake): IntakeValues {
  return {
    images: images.map(photo => ({ ...photo, role: photo.role_candidate, sku_ids: photo.sku_ref_keys })),
    rows: sku_candidates,
    appearance: appearance.value,
    relations: relations.value.filter(Boolean),
  };
}

/** There is one main photo. The earlier one still shows the product's front. */
export function withRole(photos: UsedPhoto[], ref_key: string, role: PhotoRole): UsedPhoto[] {
  return photos.map(photo => {
    if (photo.ref_key === ref_key) return { ...photo, role, confirmed: true };
    const isReplaced = role === 'product_primary' && isMainPhoto(photo);
    return isReplaced ? { ...photo, role: 'product_front' } : photo;
  });
}

/** What the seller has entered. Without it, what was recognised counts again: the host keeps that when it gets nothing. */
export function withValue(
  rows: ReceiptSku[],
  index: number,
  field: IntakeValue,
  value: string | number | undefined,
): ReceiptSku[] {
  return rows.map((row, place) => {
    if (place !== index) return row;
    const recognized = row.provenance[RECOGNIZED[field]];
    return { ...row, [field]: value === undefined ? recognized : { value, source: 'manual', pending: true } };
  });
}

export function sourcedValue(value: ReceiptSku[IntakeValue]): string | number | null {
  return typeof value === 'object' ? value.value : value;
}

/** Whether a value would keep the seller from confirming all others. One that is missing doesn't. */
export function isRefused(row: ReceiptSku, field: IntakeValue): boolean {
  const value = sourcedValue(row[field]);
  return value !== null && value !== '' && !IS_CONFIRMABLE[field](value);
}

/** The first such value. */
export function refusedValue(rows: ReceiptSku[]): { row: number; field: IntakeValue } | undefined {
  return rows
    .flatMap((values, row) => INTAKE_VALUES.map(field => ({ row, field, values })))
    .find(({ values, field }) => isRefused(values, field));
}

/** Between the relations in their field. The seller may also type another one, or begin a new line. */
export const RELATION_END = '；';

export function splitRelations(text: string): string[] {
  return text
    .split(/[；;\n]/)
    .map(relation => relation.trim())
    .filter(Boolean);
}
