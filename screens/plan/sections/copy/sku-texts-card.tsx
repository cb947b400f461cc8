/*
 * Draws the card for the texts, prices and stocks of the SKUs, with the proposals for their texts.
 * Above the table stand the faults of single SKUs and, where names of specs are missing, a hint on
 * how to get them. Faults found here by length and faults reported with the copy are brought into
 * one shape and then grouped by wording. Edits go to the product's editForm and return as a new
 * job, from which notes, hint and table are derived again.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import type { CopyInfo } from '../../../../contract/copy-skills.ts';
import { categoryNames, skuLabel } from '../../../../contract/drafts.ts';
import { LONGEST_SPEC_VALUE } from '../../../../contract/listing-text-limits.ts';
import type { SkuValues } from '../../../../contract/sku-copy.ts';
import { values } from '../../../../contract/sop-sku-limits.ts';
import { focusBuilderField } from '../../../builder/focus-field.ts';
import { SkuTableEditor } from '../../../builder/sku-table/index.ts';
import { RowButton } from '../../../kit/page/index.ts';
import type { PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import type { SectionProps } from '../section.ts';
import { listingText } from './listing-text.ts';
import { wordNotes } from './marked-text.tsx';
import { useProposalLists } from './proposal-lists.ts';
import { useSkuFocus } from './sku-focus.ts';
import { draftOf, SKU_TOOLS_PLACE, skuTools } from './sku-tools.ts';
import { placeOf } from './text-actions.ts';
import { TextCard } from './text-card.tsx';

interface Props extends SectionProps {
  state: ProductState;
  job: PlannedJob;
}

/** The SKUs with their texts, prices and stocks. */
export function SkuTextsCard({ product, state, job, navigate }: Props) {
  const { editable, outcomes } = state;
  // The card and its list of proposals must get the same text, as the id of the proposals and the
  // decision in it determine which open or closed state applies.
  const text = listingText('sku_copy', job);
  const listOf = useProposalLists();
  return (
    <TextCard
      product={product}
      text={text}
      list={listOf(text)}
      editable={editable}
      outcome={outcomes[placeOf('sku_copy')]}
    >
      <SkuNotes job={job} />
      <SpecNamesHint job={job} navigate={navigate} />
      <Skus product={product} job={job} editable={editable} />
      <OutcomeLine outcome={outcomes[SKU_TOOLS_PLACE]} />
    </TextCard>
  );
}

/** Without the names of the specs, the table takes no texts. The store and the category decide on the names. */
function SpecNamesHint({ job: { form }, navigate }: Pick<Props, 'job' | 'navigate'>) {
  // A value without the name of its spec is what counts, such as value1 "红" with an empty spec1.
  // One such SKU is enough; without SKUs there is no hint.
  const { spec1, spec2, skus = [] } = form;
  if (!skus.some(({ value1, value2 }) => (value1 && !spec1) || (value2 && !spec2))) return null;
  // The checks follow the order in which the seller has to act: category, store, then the names.
  // Only the first thing that is missing is named.
  if (!categoryNames(form).every(Boolean))
    return (
      <p className="hint">
        选好类目和店铺后，才能选规格名称、修改规格文字。
        <RowButton onClick={() => void navigate('plan-basic')}>去选类目</RowButton>
      </p>
    );
  // Reached only when no category is left blank, so the store is the next thing to choose.
  if (!form.store_id)
    return (
      <p className="hint">
        要修改规格文字，先到“核对与采用”的“方案设置”里选店铺，再回来选规格名称。
        <RowButton onClick={() => void navigate('plan-check')}>去选店铺</RowButton>
      </p>
    );
  // Category and store are settled here, and just the names remain to be chosen.
  return <p className="hint">选好规格名称后，就能修改规格文字。</p>;
}

/** What is wrong with the texts of single SKUs. Many of them often have the same fault. */
function SkuNotes({ job: { form, preparation } }: { job: PlannedJob }) {
  const rows = values(form);
  const names = new Map(rows.map(row => [row.id, skuLabel({ ...row })]));
  // Texts that are too long come first. Grouping keeps the order of first appearance, so their
  // line stands on top.
  const all = [...tooLong(rows), ...skuNotes(preparation.copy_info)];
  // One line for each wording: with four SKUs of the same fault it names the first and adds "等 4
  // 个SKU". The button leads to the first SKU only.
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

/**
 * One fault of one SKU. The text is also the key for grouping, so it must not contain anything
 * that differs from SKU to SKU, or each would get a line of its own.
 */
interface SkuNote {
  sku: string;
  text: string;
}

/** A plan with such texts can't be adopted. They come from a template: nobody can type them here. */
function tooLong(rows: SkuValues[]): SkuNote[] {
  // Spreading counts code points, so an emoji that is a single code point counts as 1, where
  // length would give 2. A text of exactly the longest length is still allowed.
  const isLong = (text: string) => [...text].length > LONGEST_SPEC_VALUE;
  // A SKU gets one note even if both of its values are too long.
  return rows
    .filter(({ value1, value2 }) => isLong(value1) || isLong(value2))
    .map(({ id }) => ({ sku: id, text: `规格文字超过 ${LONGEST_SPEC_VALUE} 个字，采用前请改短。` }));
}

/**
 * Without copy info there is nothing to report. Hits in other texts are filtered out, as this card
 * only speaks of SKUs.
 */
function skuNotes(info?: CopyInfo): SkuNote[] {
  if (!info) return [];
  const { prohibited_term_hits, rule_warnings, fact_conflict_warnings } = info;
  const words = [...prohibited_term_hits, ...rule_warnings].filter(({ field }) => field === 'sku_copy');
  return [
    ...words.map(hit => ({ sku: hit.ref, text: wordNotes([hit]).join('') })),
    ...fact_conflict_warnings.map(({ id, reason }) => ({ sku: id, text: `${reason}。` })),
  ];
}

function Skus({ product, job, editable }: Pick<Props, 'product' | 'job'> & { editable: boolean }) {
  const [selected, select] = useState<string[]>([]);
  // Built once for each mount and then kept, so the table gets the same callbacks on every render.
  // A different product would need a new mount.
  const [tools] = useState(() => skuTools(product));
  // The draft keeps its identity until the job changes, so selecting rows doesn't hand the table a
  // new item.
  const item = useMemo(() => draftOf(job), [job]);
  // Drawing hundreds of disabled fields takes long. So the whole table is locked at once, and looks so a little later.
  const looksEditable = useDeferredValue(editable);
  useSkuFocus(job);
  // Blocks input from the render in which editable turns false, while the fields still look
  // enabled. When the deferred value has followed, the disabled fields do this themselves and
  // inert is no longer set.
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
