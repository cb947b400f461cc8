import type { AttributeDefinition } from '../../../contract/category-rules.ts';
import type { DraftAttribute } from '../../../contract/drafts.ts';
import type { ChangeForm } from '../draft-editor/index.ts';

export const MOST_ATTRIBUTES = 100;

/** An attribute as it is on screen. Its key stays with it while it is edited and while others come and go. */
export interface ShownRow extends DraftAttribute {
  key: string;
  index: number;
}

/** A place in the panel: an attribute of the form, or one that the marketplace asks for and that is still open. */
export interface AttributeField {
  key: string;
  row?: ShownRow;
  definition?: AttributeDefinition;
}

/** The order on screen. The optional ones lie folded up below the others. */
export interface Arrangement {
  main: AttributeField[];
  optional: AttributeField[];
}

export interface AttributeEdits {
  add(name: string, value: string): void;
  edit(row: ShownRow, edit: Partial<DraftAttribute>): void;
  remove(row: ShownRow): void;
}

type SameRow = (old: ShownRow, row: DraftAttribute, index: number) => boolean;

/** From the surest sign that a row is still the one it was to the weakest. */
const SAME_ROW: SameRow[] = [
  (old, row, index) => old.index === index && isRow(old, row),
  isRow,
  (old, row, index) => old.index === index && old.name === row.name,
];

/** Gives the rows the keys that they had before. A row that did not change stays the same object. */
export function followRows(before: ShownRow[], rows: DraftAttribute[]): ShownRow[] {
  const left = new Set(before);
  const known = new Map<number, ShownRow>();
  const recognise = (same: SameRow) => {
    for (const [index, row] of rows.entries()) {
      const old = known.has(index) ? undefined : [...left].find(old => same(old, row, index));
      if (!old) continue;
      left.delete(old);
      known.set(index, old);
    }
  };
  SAME_ROW.forEach(recognise);
  // One row of many is different: it was renamed.
  if (left.size === 1 && before.length === rows.length) recognise(() => true);

  const keys = new Set([...known.values()].map(({ key }) => key));
  return rows.map((row, index) => {
    const old = known.get(index);
    if (old?.index === index && isRow(old, row)) return old;
    return { name: row.name, value: row.value, index, key: old?.key ?? freeKey(row.name, keys) };
  });
}

/** The rows, and what is asked for beyond them. An open attribute keeps its key when it is filled in. */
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

/**
 * What is asked for comes first, then the rows that need attention. While the seller is in one of the fields, all of
 * them keep the places that they had, and new ones follow at the end.
 */
export function arrangeFields(
  fields: AttributeField[],
  needsAttention: (row: ShownRow) => boolean,
  held: Arrangement | null,
): Arrangement {
  const folded = new Set(held?.optional.map(({ key }) => key));
  const places = new Map(held?.main.map(({ key }, place) => [key, place]));
  const isFolded = ({ key, row, definition }: AttributeField) =>
    folded.has(key) || !(places.has(key) || row || definition?.required || definition?.important);
  const place = ({ key, row, definition }: AttributeField) => {
    if (held) return places.get(key) ?? places.size;
    if (row) return needsAttention(row) ? 2 : 3;
    return definition?.required ? 0 : 1;
  };
  return {
    main: fields.filter(field => !isFolded(field)).toSorted((one, other) => place(one) - place(other)),
    optional: fields.filter(isFolded),
  };
}

/** What the seller does with attributes, sent as changes of the form as it is by then. */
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

/** Where the row is that was on screen; -1 when it has gone, so that no other row is touched. */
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
