/*
 * Lists the columns that a mapping can name, and reads one of them from a row. Both sides share
 * `SOURCE_FIELD_PREFIX`, which keeps a raw source field apart from a SKU property of the same
 * name, such as `fields.freight` and `freight`.
 */
import { isRecord } from '../../../contract/payload.ts';
import { SOURCE_FIELD_PREFIX, type SourceSnapshot } from '../../../contract/skus/source-tables.ts';
import type { SourceRow } from '../sku-rows.ts';

/** The columns that a mapping can name, in the order in which the SKUs have them. */
export function columns({ skus }: SourceSnapshot): string[] {
  // These two come from the SPU, so `field` answers them before it looks at the SKU.
  const names = new Set(['spu_name', 'spu_code']);
  const raw = new Set<string>();
  for (const sku of skus) {
    for (const name of Object.keys(sku)) {
      // One plain value in any SKU is enough to offer the column.
      if (!names.has(name) && name !== 'identity_key' && isCell(sku[name])) names.add(name);
    }
    if (!isRecord(sku.fields)) continue;
    for (const name of Object.keys(sku.fields)) {
      if (raw.has(name)) continue;
      raw.add(name);
      names.add(SOURCE_FIELD_PREFIX + name);
    }
  }
  return [...names];
}

/** The value that a SKU has in a column; null without one. */
export function field({ sku, spu }: SourceRow, name: unknown): unknown {
  if (typeof name !== 'string') return null;
  if (name === 'spu_name') return spu.name ?? null;
  if (name === 'spu_code') return spu.code;
  const value = name.startsWith(SOURCE_FIELD_PREFIX)
    ? own(sku.fields, name.slice(SOURCE_FIELD_PREFIX.length))
    : own(sku, name);
  // Pieces are joined without a separator; an empty list gives an empty text, not null.
  return isRichText(value) ? value.map(({ text }) => text).join('') : value;
}

function isCell(value: unknown): boolean {
  return value === null || typeof value === 'string' || typeof value === 'number';
}

/**
 * Only own properties count, so a name like `constructor` gives null and not an inherited
 * function.
 */
function own(record: unknown, name: string): unknown {
  return isRecord(record) && Object.hasOwn(record, name) ? (record[name] ?? null) : null;
}

function isRichText(value: unknown): value is { text: string }[] {
  return Array.isArray(value) && value.every(part => isRecord(part) && typeof part.text === 'string');
}
