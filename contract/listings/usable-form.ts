import type { Payload } from '../commands/declare.ts';
import { isRecord, isTooDeep } from '../payload.ts';
import type { DraftAttribute, DraftForm, DraftSku } from './drafts.ts';

/** Returns the usable part of a value, or undefined when nothing of it is usable. */
type Reading = (value: unknown) => unknown;
type Readings<Fields> = Partial<Record<keyof Fields, Reading>>;

const text: Reading = value => (typeof value === 'string' ? value : undefined);
const number: Reading = value => (typeof value === 'number' ? value : undefined);
const anything: Reading = value => (isTooDeep(value) ? undefined : value);

function listOf(read: Reading): Reading {
  return value => {
    if (!Array.isArray(value)) return undefined;
    if (value.every(item => read(item) === item)) return value;
    return value.map(read).filter(item => item !== undefined);
  };
}

/** Reads each field of a record as `fields` says. Other fields can have any value. */
function recordOf(
  fields: Record<string, Reading>,
  others = anything,
): (value: unknown) => Payload | undefined {
  return value => {
    if (!isRecord(value)) return undefined;
    const read = (key: string) => {
      const reading = Object.hasOwn(fields, key) ? fields[key] : others;
      // Null stands for an empty field.
      return value[key] === null ? null : reading?.(value[key]);
    };
    const keys = Object.keys(value);
    if (keys.every(key => read(key) === value[key])) return value;
    return Object.fromEntries(keys.map(key => [key, read(key)]).filter(([, field]) => field !== undefined));
  };
}

/** A record whose keys are ids. */
function mapOf(read: Reading): Reading {
  return recordOf({}, read);
}

const FORM = {
  title: text,
  description: text,
  brand: text,
  store_id: text,
  store_ids: listOf(text),
  publish_date: text,
  category1: text,
  category2: text,
  category3: text,
  spec1: text,
  spec2: text,
  attributes: listOf(recordOf({ name: text, value: text } satisfies Readings<DraftAttribute>)),
  qualifications: listOf(recordOf({ name: text, image: text })),
  skus: listOf(
    recordOf({
      id: text,
      code: text,
      value1: text,
      value2: text,
      price: number,
      stock: number,
      image: text,
    } satisfies Readings<DraftSku>),
  ),
  store_overrides: mapOf(mapOf(recordOf({ price: number, stock: number } satisfies Readings<DraftSku>))),
} satisfies Readings<DraftForm>;
const readForm = recordOf(FORM);

/** The name of the first field with a value that the program can't use. */
export function unusableField(form: object): string | undefined {
  const usable = readForm(form) ?? {};
  return Object.entries(form).find(([key, field]) => usable[key] !== field)?.[0];
}

/** The form without empty fields, and without values that the program can't use. */
export function usableForm(form: DraftForm): DraftForm {
  const fields = Object.entries(readForm(form) ?? {});
  return Object.fromEntries(fields.filter(([key, field]) => field !== null || !Object.hasOwn(FORM, key)));
}
