/*
 * Checks an answered job at run time and fills its gaps. A missing text, row list or revision gets
 * an empty or zero default, while a text or row list of the wrong kind throws, before `accept` has
 * changed anything.
 */
import { isRecord } from '../../../contract/payload.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import { fieldLabel } from '../../kit/labels.ts';
import type { PlannedJob } from './state.ts';

const FORM_TEXTS = ['category1', 'category2', 'category3', 'spec1', 'spec2', 'title'] as const;
const RECORD_TEXTS = ['name', 'source'] as const;

/** The product with the fields that its pages rely on. Fails when one of them can't be shown. */
export function productPlanRecordOk(job: JobView): PlannedJob {
  const { form, preparation } = job;
  if (!isRecord(form) || !isRecord(preparation)) throw new Error('商品资料结构不完整');
  const skus = form.skus ?? [];
  const attributes = form.attributes ?? [];
  if (!isRowList(skus)) throw new Error('商品资料里的SKU不完整');
  if (!isRowList(attributes)) throw new Error('商品资料里的属性不完整');
  // The defaults follow the spreads, or a null from the answer would replace them. `isOlder` needs
  // the numbers: compared with undefined, no revision counts as older.
  return {
    ...job,
    form: { ...form, ...texts(form, FORM_TEXTS), skus, attributes },
    revision: job.revision ?? 0,
    assets: job.assets ?? [],
    preparation: {
      ...preparation,
      ...texts(preparation, RECORD_TEXTS),
      revision: preparation.revision ?? 0,
    },
  };
}

/**
 * An empty list passes. The fields inside a row aren't checked.
 */
function isRowList(rows: unknown): boolean {
  return Array.isArray(rows) && rows.every(isRecord);
}

function texts<Fields extends object, Name extends keyof Fields & string>(
  record: Fields,
  names: readonly Name[],
): Record<string, string> {
  return Object.fromEntries(
    names.map(name => {
      // Null counts as missing: a `spec2` of null becomes '', but 0 stays and throws.
      const text = record[name] ?? '';
      if (typeof text !== 'string') throw new Error(`商品资料里的${fieldLabel(name)}不完整`);
      return [name, text];
    }),
  );
}
