import type { Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import { refuse } from './refusal.ts';

type Check = (value: unknown) => boolean;

const isText: Check = value => typeof value === 'string';
const isNumber: Check = value => typeof value === 'number';
const listOf =
  (check: Check): Check =>
  value =>
    Array.isArray(value) && value.every(check);
const recordOf =
  (fields: Record<string, Check>): Check =>
  value =>
    isRecord(value) && wrongField(value, fields) === undefined;

/** What the program works with. A client may add fields of its own, and leave out what the check will ask for. */
const FORM: Record<string, Check> = {
  title: isText,
  description: isText,
  brand: isText,
  store_id: isText,
  store_ids: listOf(isText),
  publish_date: isText,
  category1: isText,
  category2: isText,
  category3: isText,
  spec1: isText,
  spec2: isText,
  attributes: listOf(recordOf({ name: isText, value: isText })),
  skus: listOf(
    recordOf({ id: isText, code: isText, value1: isText, value2: isText, price: isNumber, stock: isNumber }),
  ),
  store_overrides: isRecord,
};

/** A client's form, if the program can read it. */
export function readForm(form: Payload): DraftForm {
  const field = wrongField(form, FORM);
  if (field) throw refuse(`form.${field}的内容格式不正确`, 400);
  return form;
}

function wrongField(record: Payload, fields: Record<string, Check>): string | undefined {
  return Object.keys(fields).find(
    key => record[key] !== undefined && record[key] !== null && !fields[key]?.(record[key]),
  );
}
