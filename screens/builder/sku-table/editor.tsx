import { Alert } from 'antd';
import { memo, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { MOST_SKUS } from '../../../contract/limits.ts';
import type { DraftForm, DraftSku, PickedImages } from '../../../contract/listings/drafts.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { hasOwnPrices } from '../../../contract/skus/skus-from-tables.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { ChangeForm, RunAction } from '../draft-editor/index.ts';
import { isWithoutSkus } from '../pasted-skus.ts';
import type { SkuCopyHost } from '../sku-texts/index.ts';
import { BatchTools, type ShownTools } from './batch-tools.tsx';
import type { SkuTableItem } from './item.ts';
import { missingData } from './plan-columns.ts';
import type { RowActions } from './row-cells.tsx';
import { skuRows, withValues } from './row-values.ts';
import { UnreadNames, useOfferedNames, useUsualNames } from './spec-names.tsx';
import { SkuTable } from './table.tsx';
import { useRowGroups } from './use-row-order.ts';
import './sku-table.css';

interface Props {
  item: SkuTableItem;
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
  /** Ids of the ticked SKUs. They can be ticked while the tools are open. */
  selected: readonly string[];
  onSelectedChange(ids: string[]): void;
  /** The tools for many SKUs, which a button of the page opens. */
  tools: ShownTools;
  /** That button, when it stands below the table. Otherwise it is above, and so are the tools. */
  toolsButton?: ReactNode;
  /** The seller can add SKUs. Without any, they always can. */
  canAdd?: boolean;
  /** Without it, SKU images come from the image plan alone. */
  pickImages?: (images: Pick<PickedImages, 'category' | 'sku_id'>) => void;
  act?: RunAction;
  /** Changes many rows in a way that the seller can take back. */
  apply?: ChangeForm;
  /** Fills in what the seller would choose anyway. What they can take back stays so. */
  fillIn?: ChangeForm;
  /** With it, the seller can change the texts of many SKUs at once. It must stay the same object. */
  copyProps?: SkuCopyHost;
  /** The SKUs belong to a product that isn't a listing yet. */
  planned?: PlannedProps;
}

interface PlannedProps {
  /** The photo from which a SKU's image is made. */
  photoOf(sku: string): ReactNode;
  /** The table has only the columns with texts and prices. */
  textsOnly: boolean;
}

/** Edits the SKUs of a draft. The page around it keeps the form, and gets every change as a patch. */
export const SkuTableEditor = memo((props: Props) => {
  const { item, form, editable, change, selected, onSelectedChange, pickImages, planned } = props;
  const { apply = change, fillIn = change, toolsButton, canAdd = true } = props;
  const skus = form.skus ?? [];
  const full = skus.length >= MOST_SKUS;
  const ownPrices = hasOwnPrices(item.preparation ?? {});
  const table = useRef<HTMLDivElement>(null);
  const draft = item.builder_id ?? item.id;

  const offered = useOfferedNames(form, planned !== undefined);
  // Who has adopted a plan makes its listing.
  const isAtWork = item.preparation !== undefined && !planned;
  useUsualNames({ draft, form, names: offered.names, editable, isAtWork, fillIn });
  const rows = skuRows(item, form, planned !== undefined);
  // On all pages of a plan, its SKUs have the same order. Others begin with what is missing.
  const ordered = item.preparation ? rows.map(row => ({ ...row, issues: '' })) : rows;
  const { groups, area } = useRowGroups(item.id, ordered);

  const latest = useRef({ item, change, apply, pickImages, groups });
  useLayoutEffect(() => {
    latest.current = { item, change, apply, pickImages, groups };
  });
  const [actions] = useState<RowActions>(() => ({
    assets: () => latest.current.item.assets,
    rowsOfCell: id => latest.current.groups.find(group => group.includes(id)) ?? [id],
    setText: (ids, field, text) => latest.current.change(withValues(ids, { [field]: text })),
    set: (id, values) => latest.current.change(withValues([id], values)),
    remove: id => latest.current.apply(({ skus = [] }) => ({ skus: skus.filter(sku => sku.id !== id) })),
    pickImages: id => latest.current.pickImages?.({ category: 'sku', sku_id: id }),
  }));

  /** Who begins with this button gets the empty row of a new draft. Otherwise it would stay, and be an incomplete SKU. */
  const begunIn = useRef('');
  function add() {
    const [first] = skus;
    if (first && isWithoutSkus({ code: item.code, form }) && begunIn.current !== first.id) {
      begunIn.current = first.id;
      return focusRow(first.id);
    }
    const sku = emptySku(crypto.randomUUID());
    flushSync(() => change(({ skus = [] }) => ({ skus: [...skus, sku] })));
    focusRow(sku.id);
  }

  function focusRow(id: string) {
    const fields = table.current?.querySelectorAll<HTMLElement>('input[data-column]:enabled') ?? [];
    [...fields].find(field => field.dataset.skuId === id)?.focus();
  }

  const tools = props.tools !== 'none' && (
    <BatchTools
      isOpen={props.tools === 'open'}
      item={item}
      form={form}
      editable={editable}
      ownPrices={ownPrices}
      selected={selected}
      change={change}
      apply={apply}
      act={props.act}
      copyProps={props.copyProps}
      textsFirst={planned !== undefined}
    />
  );
  return (
    <div className="sku-editor" ref={table} {...area}>
      {!toolsButton && tools}
      <SkuTable
        item={item}
        rows={rows}
        groups={groups}
        specs={{ form, offered, change, apply: props.apply }}
        editable={editable}
        ownPrices={ownPrices}
        canPick={pickImages !== undefined}
        photoOf={planned?.photoOf}
        textsOnly={planned?.textsOnly ?? false}
        selected={props.tools === 'open' ? selected : null}
        select={onSelectedChange}
        actions={actions}
      />
      {/* News stand below the table: above it, the row that is being filled in would move. */}
      <UnreadNames form={form} offered={offered} />
      {planned && !planned.textsOnly && <MissingData skus={skus} />}
      {(canAdd || skus.length === 0 || toolsButton) && (
        <div className="controls">
          {(canAdd || skus.length === 0) && (
            <ActionButton
              uiRole="add"
              size="small"
              disabled={!editable || full}
              disabledReason={full ? `最多 ${MOST_SKUS} 个SKU` : undefined}
              onClick={add}
            >
              添加规格
            </ActionButton>
          )}
          {toolsButton}
        </div>
      )}
      {toolsButton && tools}
    </div>
  );
});

function MissingData({ skus }: { skus: DraftSku[] }) {
  const missing = missingData(skus);
  if (missing.length === 0) return null;
  return (
    <Alert
      type="warning"
      showIcon
      title="SKU资料待补充"
      description={
        <>
          补齐后才能准确规划图片，请在上表填写：
          <ul className="sku-missing">
            {missing.map(({ id, text }) => (
              <li key={id}>{text}</li>
            ))}
          </ul>
        </>
      }
    />
  );
}
