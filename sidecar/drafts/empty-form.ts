import { randomUUID } from 'node:crypto';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';

/** What a new draft begins with. The SKU table always has at least one row. */
export function emptyForm(): DraftForm {
  return {
    title: '',
    description: '',
    brand: '',
    store_id: '',
    store_ids: [],
    publish_date: '',
    category1: '',
    category2: '',
    category3: '',
    spec1: '',
    spec2: '',
    attributes: [],
    qualifications: [],
    store_overrides: {},
    skus: [emptySku(randomUUID())],
  };
}
