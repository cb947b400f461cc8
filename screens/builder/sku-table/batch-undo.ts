import { useState } from 'react';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { type ChangeForm, eachSku } from '../draft-editor/index.ts';

type BatchField = 'price' | 'image';

/** What was set for many SKUs, and the SKUs as they were before. */
interface Batch {
  field: BatchField;
  value: DraftSku[BatchField];
  before: Map<string, DraftSku>;
}

/** Takes back the last price or image that was set for many SKUs. The one before it can be taken back next. */
export function useBatchUndo(skus: DraftSku[], change: ChangeForm) {
  const [done, setDone] = useState<Batch[]>([]);
  const last = done.find(batch => skus.some(sku => restored(sku, batch) !== sku));
  return {
    /** To be called before these SKUs get the value. */
    keep(field: BatchField, value: DraftSku[BatchField], changed: DraftSku[]): void {
      const before = new Map(changed.map(sku => [sku.id, sku]));
      setDone([{ field, value, before }, ...done.filter(batch => batch.field !== field)]);
    },
    undo:
      last &&
      (() => {
        change(eachSku(sku => restored(sku, last)));
        setDone(done.filter(batch => batch !== last));
      }),
  };
}

/** Restores only what the batch has set. Prices, texts and images that were changed afterwards stay. */
function restored(sku: DraftSku, { field, value, before }: Batch): DraftSku {
  const old = before.get(sku.id);
  return old && sku[field] === value && old[field] !== value ? { ...sku, [field]: old[field] } : sku;
}
