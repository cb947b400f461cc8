import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import type { DraftAttribute } from '../../../contract/listings/drafts.ts';
import type { ChangeForm } from '../draft-editor/index.ts';

export const MOST_ATTRIBUTES = 100;

/** An attribute on screen. It keeps its key while it is edited, and while others are added or removed. */
export interface ShownRow extends DraftAttribute {
  key: string;
  index: number;
}

/** A field of the panel: an attribute of the form, or one that the marketplace asks for and that is still empty. */
export interface AttributeField {
  key: string;
  row?: ShownRow;
  definition?: AttributeDefinition;
}

export interface AttributeEdits {
  add(name: string, value: string): void;
  edit(row: ShownRow, edit: Partial<DraftAttribute>): void;
  remove(row: ShownRow): void;
}

type SameRow = (old: ShownRow, row: DraftAttribute, index: number) => boolean;

/** Ways to find an old row again, the safest first. */
const SAME_ROW: SameRow[] = [
  (old, row, index) => old.index === index && isRow(old, row),
  isRow,
  (old, row, index) => old.index === index && old.name === row.name,
];

/** Gives the rows the keys that they had before. An unchanged row stays the same object. */
export function withKnownKeys(before: ShownRow[], rows: DraftAttribute[]): ShownRow[] {
  const left = new Set(before);
  const known = new Map<number, ShownRow>();
  const findAgain = (same: SameRow) => {
    for (const [index, row] of rows.entries()) {
      const old = known.has(index) ? undefined : [...left].find(old => same(old, row, index));
      if (!old) continue;
      left.delete(old);
      known.set(index, old);
    }
  };
  SAME_ROW.forEach(findAgain);
  // Only one row is left over: the seller has renamed it.
  if (left.size === 1 && before.length === rows.length) findAgain(() => true);

  const keys = new Set([...known.values()].map(({ key }) => key));
  return rows.map((row, index) => {
    const old = known.get(index);
    if (old?.index === index && isRow(old, row)) return old;
    return { name: row.name, value: row.value, index, key: old?.key ?? freeKey(row.name, keys) };
  });
}

/** The fields for all rows, and for attributes that the marketplace asks for and that have no row yet. */
export function attributeFields(rows: ShownRow[], definitions: AttributeDefinition[]): AttributeField[] {
  const keys = new Set(rows.map(({ key }) => key));
  const names = new Set(rows.map(({ name }) => name));
  const open = definitions.filter(({ name }) => !names.has(name));
  return [
    ...open.map(definition => ({ key: freeKey(definition.name, keys), definition })),
    ...rows.map(row => ({
      key: row.key,
      row,
      definition: definitions.find(({ name }) => name === row.name),
    })),
  ];
}

/** The seller's edits of attributes, as patches of the newest form. */
export function attributeEdits(change: ChangeForm): AttributeEdits {
  const replace = (next: (rows: DraftAttribute[]) => DraftAttribute[]) =>
    change(({ attributes = [] }) => ({ attributes: next(attributes) }));
  return {
    add: (name, value) => replace(rows => [...rows, { name, value }]),
    edit: (shown, edit) =>
      replace(rows => {
        const at = findRow(rows, shown);
        return rows.map((row, index) => (index === at ? { ...row, ...edit } : row));
      }),
    remove: shown =>
      replace(rows => {
        const at = findRow(rows, shown);
        return rows.filter((_, index) => index !== at);
      }),
  };
}

/** The index of the row that was on screen; -1 when it was removed, so that no other row is changed. */
function findRow(rows: DraftAttribute[], shown: ShownRow): number {
  const there = rows[shown.index];
  return there && isRow(there, shown) ? shown.index : rows.findIndex(row => isRow(row, shown));
}

function isRow(one: DraftAttribute, other: DraftAttribute): boolean {
  return one.name === other.name && one.value === other.value;
}

function freeKey(name: string, keys: Set<string>): string {
  let key = name;
  while (keys.has(key)) key += '+';
  keys.add(key);
  return key;
}
