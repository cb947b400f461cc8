/*
 * Draws the card for the texts, prices and stocks of the SKUs. TextCard gives the frame, and
 * inside it stand the notes on single SKUs, the table and the outcome of the table's tools. Edits
 * in the table go straight to the product's editForm; the changed job then comes back through the
 * props and renews both notes and table.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import type { CopyInfo } from '../../../../contract/copy-skills.ts';
import { skuLabel } from '../../../../contract/drafts.ts';
import { focusBuilderField } from '../../../builder/focus-field.ts';
import { SkuTableEditor } from '../../../builder/sku-table/index.ts';
import { RowButton } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { listingText } from './listing-text.ts';
import { wordNotes } from './marked-text.tsx';
import { useSkuFocus } from './sku-focus.ts';
import { draftOf, SKU_TOOLS_PLACE, skuTools } from './sku-tools.ts';
import { placeOf } from './text-actions.ts';
import { TextCard } from './text-card.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The SKUs with their texts, prices and stocks. */
export function SkuCard({ product, state, job }: Props) {
  const { editable, outcomes } = state;
  return (
    <TextCard
      product={product}
      text={listingText('sku_copy', job)}
      editable={editable}
      outcome={outcomes[placeOf('sku_copy')]}
    >
      <SkuNotes job={job} />
      <Skus product={product} job={job} editable={editable} />
      <OutcomeLine outcome={outcomes[SKU_TOOLS_PLACE]} />
    </TextCard>
  );
}

/** What is wrong with the texts of single SKUs. Many of them often have the same fault. */
function SkuNotes({ job: { form, preparation } }: { job: PlannedJob }) {
  // Labels come from the form. A note for a SKU that is no longer in it is shown without a name.
  const names = new Map(form.skus?.map(sku => [sku.id, skuLabel(sku)]));
  // Groups by the wording, so that SKUs with the same fault share one line. Three SKUs with the
  // same text show the name of the first and "等 3 个SKU"; the button leads to that first one.
  const notes = [...Map.groupBy(skuNotes(preparation.copy_info), ({ text }) => text)];
  if (notes.length === 0) return null;
  return (
    <ul className="copy-sku-notes">
      {notes.map(([text, [{ sku } = { sku: '' }, ...others]]) => (
        <li key={text}>
          {names.get(sku)}
          {others.length > 0 && ` 等 ${others.length + 1} 个SKU`}：{text}
          <RowButton onClick={() => focusBuilderField('sku', { message: '', sku_id: sku })}>去修改</RowButton>
        </li>
      ))}
    </ul>
  );
}

/**
 * Brings two kinds of findings into one shape. Ids are turned into strings because the names are
 * looked up by string.
 */
function skuNotes(info?: CopyInfo): { sku: string; text: string }[] {
  if (!info) return [];
  const { prohibited_term_hits, rule_warnings, fact_conflict_warnings } = info;
  const words = [...prohibited_term_hits, ...rule_warnings].filter(({ field }) => field === 'sku_copy');
  return [
    ...words.map(hit => ({ sku: hit.ref, text: wordNotes([hit]).join('') })),
    ...fact_conflict_warnings.map(({ id, reason }) => ({ sku: String(id), text: `${reason}。` })),
  ];
}

function Skus({ product, job, editable }: Omit<Props, 'state'> & { editable: boolean }) {
  const [selected, select] = useState<string[]>([]);
  // The initialiser runs once, so the tools stay the same objects while the table is mounted. They
  // keep the product of the first render.
  const [tools] = useState(() => skuTools(product));
  // Rebuilt only for a new job object. Selecting rows draws this component again but keeps the
  // draft.
  const item = useMemo(() => draftOf(job), [job]);
  // Drawing hundreds of disabled fields takes long. So the whole table is locked at once, and looks so a little later.
  const looksEditable = useDeferredValue(editable);
  useSkuFocus(job);
  // Bridges the moment in which the lock is known but not yet drawn: editable is false while
  // looksEditable is still true, so the table takes no input. Once the fields themselves are
  // disabled, inert is dropped. On unlocking, the fields stay disabled until the deferred value
  // follows.
  return (
    <div inert={looksEditable && !editable}>
      <SkuTableEditor
        item={item}
        form={job.form}
        editable={looksEditable}
        change={product.editForm}
        apply={product.editForm}
        act={tools.act}
        selected={selected}
        onSelectedChange={select}
        imagePlanOnly
        mode="productPlan"
        copyProps={tools.copyProps}
      />
    </div>
  );
}
