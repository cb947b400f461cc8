/*
 * Keeps the remembered products in the records, along with an epoch and a flag that says whether a
 * sync has taken place. Forgetting everything replaces the epoch and sets the flag. The writing
 * functions check neither of them, so a caller has to compare the epoch before it stores a
 * product.
 */
import { randomUUID } from 'node:crypto';
import type { RememberedProduct } from '../../contract/assistant.ts';
import type { Kind, Records } from '../database.ts';

const PRODUCTS: Kind<RememberedProduct> = { name: 'assistant_products' };
const EPOCHS: Kind<string> = { name: 'assistant_epoch' };
const SYNCED: Kind<boolean> = { name: 'assistant_synced' };
const CURRENT = 'current';

/** The products that the assistant can name. */
export function rememberedProducts(records: Records): RememberedProduct[] {
  return [...records.readAll(PRODUCTS)];
}

export function rememberProduct(records: Records, { id, name }: RememberedProduct): void {
  records.write(PRODUCTS, id, { id, name });
}

export function forgetProduct(records: Records, id: string): void {
  records.remove(PRODUCTS, id);
}

export function isSynced(records: Records): boolean {
  return records.read(SYNCED, CURRENT) ?? false;
}

export function noteSync(records: Records): void {
  records.write(SYNCED, CURRENT, true);
}

/**
 * The first call stores a random id, and later calls return that id until `forgetProducts`
 * replaces it.
 */
export function currentEpoch(records: Records): string {
  const known = records.read(EPOCHS, CURRENT);
  if (known) return known;
  const epoch = randomUUID();
  records.write(EPOCHS, CURRENT, epoch);
  return epoch;
}

/** What was on its way before doesn't come back. */
export function forgetProducts(records: Records): void {
  // The loop runs over the copy that `rememberedProducts` makes, so removing entries doesn't
  // disturb it.
  for (const { id } of rememberedProducts(records)) forgetProduct(records, id);
  records.write(EPOCHS, CURRENT, randomUUID());
  // With the flag set, a sync is turned down even when it carries the new epoch.
  noteSync(records);
}
