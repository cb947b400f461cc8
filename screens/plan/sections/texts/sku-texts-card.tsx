/*
 * Shows the card for the SKU texts: the table where they are edited, notes on what is wrong with
 * single SKUs, the proposals, and how actions ended. The state of the batch tools is held by the
 * card, because the button in its head and the table both need it. SkuNotes brings faults from
 * three sources into one shape and groups them by their wording. Skus turns the job into the item
 * that the table editor takes, and hands its edits to the product.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import { specValueFault } from '../../../../contract/listings/emoji-and-length.ts';
import type { CopyInfo } from '../../../../contract/products/listing-texts.ts';
import { repeatedSkus, SKU_FAULTS } from '../../../../contract/readiness/skus.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { values } from '../../../../contract/skus/sop-sku-limits.ts';
import type { SkuValues } from '../../../../contract/skus/texts.ts';
import { focusBuilderField } from '../../../builder/focus-field.ts';
import {
  BatchToolsButton,
  type ShownTools,
  SkuTableEditor,
  useBatchTools,
} from '../../../builder/sku-table/index.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { usePageState } from '../../../kit/page-state.ts';
import { wordNotes } from '../../forbidden-word-texts.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { SkuPicture } from '../../photos/sku-photo.tsx';
import { picturesOfSkus } from '../../photos/skus-without-photo.ts';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import { listingText, TEXT_NAMES } from './listing-text.ts';
import { ProposalList } from './proposal-list.tsx';
import { useProposalLists } from './proposal-lists.ts';
import { adoptProposal, placeOf } from './propose-and-save-texts.ts';
import { allColumnsOf, useSkuFocus } from './sku-focus.ts';
import { draftOf, SKU_TOOLS_PLACE, skuTools } from './sku-tools.ts';
import { MoreSteps, Reason } from './text-faults-and-menu.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The SKUs with their texts and prices. What else they have is shown when the seller asks for it. */
export function SkuTextsCard({ product, state, job }: Props) {
  const { editable, outcomes } = state;
  const text = listingText('sku_copy', job);
  // The hook gives a function that works for any text. The card has just one, so it is called at
  // once.
  const list = useProposalLists()(text);
  const tools = useBatchTools(job.id);
  // The key contains the product's id, so the choice made for one product doesn't change the view
  // of another.
  const [showsAll, showAll] = usePageState(allColumnsOf(job), false);
  const parts = { product, text, editable };
  // A single menu entry that switches between the two views. Its label names the view it leads to,
  // not the present one.
  const columns = showsAll
    ? { key: 'columns', label: '只看文案和价格', choose: () => showAll(false) }
    : { key: 'columns', label: '增减SKU、改库存和编码', choose: () => showAll(true) };
  // Actions on the text and the tools of the table report to separate places, so the outcome of
  // one doesn't replace that of the other.
  return (
    <Card
      title={TEXT_NAMES.sku_copy}
      note={[job.form.spec1, job.form.spec2].filter(Boolean).join(' · ')}
      actions={
        <>
          <BatchToolsButton tools={tools}>加前缀、后缀或替换</BatchToolsButton>
          <MoreSteps {...parts} list={list} others={[columns]} />
        </>
      }
    >
      <Reason {...parts} />
      <SkuNotes job={job} />
      <Skus product={product} job={job} editable={editable} showsAll={showsAll} tools={tools.shown} />
      {list.open && (
        <ProposalList
          name={TEXT_NAMES.sku_copy}
          options={text.proposals.options}
          editable={editable}
          adopt={index => adoptProposal(product, 'sku_copy', index)}
          close={text.state === '待选择' ? undefined : () => list.setOpen(false)}
        />
      )}
      <OutcomeLine outcome={outcomes[placeOf('sku_copy')]} />
      <OutcomeLine outcome={outcomes[SKU_TOOLS_PLACE]} />
    </Card>
  );
}

/** What is wrong with the texts of single SKUs. Many of them often have the same fault. */
function SkuNotes({ job: { form, preparation } }: { job: PlannedJob }) {
  const rows = values(form);
  const names = new Map(rows.map(row => [row.id, skuLabel({ ...row })]));
  const repeated = repeatedSkus(form.skus).map(({ id }) => ({ sku: id, text: `${SKU_FAULTS.repeated}。` }));
  // The order decides what the seller sees: groups stand in the order in which their wording first
  // occurs, and the first SKU of each group is the one that is named. Repeated SKUs therefore come
  // before refused texts, and the notes from the copy info come last.
  const all = [...repeated, ...refusedTexts(rows), ...skuNotes(preparation.copy_info)];
  // Grouped by the whole sentence. If three SKUs share a fault, there is one line with the name of
  // the first, then 等 3 个SKU (two others plus one), and its button leads to that first SKU.
  const notes = [...Map.groupBy(all, ({ text }) => text)];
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

interface SkuNote {
  sku: string;
  text: string;
}

/** A plan with such texts can't be adopted. They come from a template: nobody can type them here. */
function refusedTexts(rows: SkuValues[]): SkuNote[] {
  return rows.flatMap(({ id, value1, value2 }) => {
    // At most one note for each SKU: the second value is only looked at when the first has no
    // fault.
    const fault = specValueFault(value1) || specValueFault(value2);
    return fault ? { sku: id, text: `${fault}，采用前请改好。` } : [];
  });
}

function skuNotes(info?: CopyInfo): SkuNote[] {
  if (!info) return [];
  const { prohibited_term_hits, rule_warnings, fact_conflict_warnings } = info;
  // Hits in other texts of the listing are left out, because ref is used as a SKU's id below.
  const words = [...prohibited_term_hits, ...rule_warnings].filter(({ field }) => field === 'sku_copy');
  // Each hit is worded alone, so that SKUs with the same hit get the same sentence and fall into
  // one group.
  return [
    ...words.map(hit => ({ sku: hit.ref, text: wordNotes([hit]).join('') })),
    ...fact_conflict_warnings.map(({ id, reason }) => ({ sku: id, text: `${reason}。` })),
  ];
}

interface SkusProps extends Pick<Props, 'product' | 'job'> {
  editable: boolean;
  tools: ShownTools;
  showsAll: boolean;
}

function Skus({ product, job, editable, tools, showsAll }: SkusProps) {
  const [selected, select] = useState<string[]>([]);
  // Made once, so the table gets the same functions in each render. They ask the product for its
  // present job when they are called, and so don't work on the job of the first render.
  const [services] = useState(() => skuTools(product));
  // Built again only when the job changes. Selecting rows renders this component too, and the
  // table then keeps the same item.
  const item = useMemo(() => draftOf(job), [job]);
  // When the hook gives no photos, the pictures are worked out from an empty list.
  const photos = picturesOfSkus(job, useProductPhotos(product, job) ?? []);
  const photoOf = (sku: string) => <SkuPicture photo={photos.get(sku)} />;
  // Drawing hundreds of disabled fields takes long. So the whole table is locked at once, and looks so a little later.
  const looksEditable = useDeferredValue(editable);
  useSkuFocus(job);
  // When editable turns false, looksEditable is still true for one render, and inert blocks the
  // table meanwhile. Once both are false, inert goes away and the disabled fields take over. When
  // editable turns true, the table isn't inert, but its fields stay disabled until the deferred
  // render.
  return (
    <div inert={looksEditable && !editable}>
      <SkuTableEditor
        item={item}
        form={job.form}
        editable={looksEditable}
        change={product.editForm}
        act={services.act}
        selected={selected}
        onSelectedChange={select}
        tools={tools}
        canAdd={showsAll}
        copyProps={services.copyProps}
        planned={{ photoOf, textsOnly: !showsAll }}
      />
    </div>
  );
}
