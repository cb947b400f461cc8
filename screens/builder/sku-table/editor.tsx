import { Alert } from 'antd';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  type DraftForm,
  type DraftSku,
  emptySku,
  MOST_SKUS,
  type PickedImages,
} from '../../../contract/drafts.ts';
import { hasOwnPrices } from '../../../contract/sku-matrix.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { type ChangeForm, eachSku, type RunAction } from '../draft-editor/index.ts';
import { BuilderPriceTool } from '../item-tools/index.ts';
import { BuilderSkuCopyPanel, type SkuCopyHost } from '../sku-copy/index.ts';
import { BatchImage } from './batch-image.tsx';
import { BatchPrice } from './batch-price.tsx';
import type { SkuTableItem } from './item.ts';
import { missingData } from './plan-columns.ts';
import type { RowActions } from './row-cells.tsx';
import { skuRows, withValues } from './row-values.ts';
import { SpecTypeNamesEditor } from './spec-type-names.tsx';
import { SkuTable } from './table.tsx';
import { useRowGroups } from './use-row-groups.ts';
import './sku-table.css';

interface Props {
  item: SkuTableItem;
  form: DraftForm;
  editable: boolean;
  change: ChangeForm;
  /** Ids of the ticked SKUs. */
  selected: readonly string[];
  onSelectedChange(ids: string[]): void;
  pickImages?: (images: Pick<PickedImages, 'category' | 'sku_id'>) => void;
  /** SKU images come from the image plan alone. */
  imagePlanOnly?: boolean;
  act?: RunAction;
  /** Changes many rows in a way that the seller can take back. */
  apply?: ChangeForm;
  mode?: 'builder' | 'productPlan';
  /** With it, the seller can change the texts of many SKUs at once below the table. It must stay the same object. */
  copyProps?: SkuCopyHost;
}

/** Edits the SKUs of a draft. The page around it keeps the form, and gets every change as a patch. */
export const SkuTableEditor = memo((props: Props) => {
  const { item, form, editable, change, selected, onSelectedChange, pickImages, act, apply = change } = props;
  const planned = props.mode === 'productPlan';
  const skus = form.skus ?? [];
  const full = skus.length >= MOST_SKUS;
  const ownPrices = hasOwnPrices(item.preparation ?? {});
  const table = useRef<HTMLDivElement>(null);

  const rows = skuRows(item, form, planned);
  const { groups, area } = useRowGroups(item.id, rows);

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

  function add() {
    const sku = emptySku(crypto.randomUUID());
    flushSync(() => change(({ skus = [] }) => ({ skus: [...skus, sku] })));
    const fields = table.current?.querySelectorAll<HTMLElement>('input[data-column]:enabled') ?? [];
    [...fields].find(field => field.dataset.skuId === sku.id)?.focus();
  }

  return (
    <div className="sku-editor">
      <SpecTypeNamesEditor form={form} editable={editable} change={change} />
      <div className="sku-area" ref={table} {...area}>
        <div className="sku-tools">
          <ActionButton
            uiRole="add"
            disabled={!editable || full}
            disabledReason={full ? `最多${MOST_SKUS}个规格` : undefined}
            onClick={add}
          >
            添加规格
          </ActionButton>
          {ownPrices ? (
            <BatchPrice
              key={item.id}
              id={item.id}
              editable={editable}
              setPrices={price => apply(eachSku((sku): DraftSku => ({ ...sku, price })))}
            />
          ) : (
            <span className="hint">售价由计价方式算出，可在基础资料里修改</span>
          )}
          <BatchImage
            key={`${item.id} images`}
            draft={item.builder_id ?? item.id}
            skus={skus}
            assets={item.assets}
            selected={selected}
            editable={editable}
            change={change}
          />
        </div>
        <SkuTable
          item={item}
          rows={rows}
          groups={groups}
          spec1={form.spec1 ?? ''}
          spec2={form.spec2 ?? ''}
          editable={editable}
          ownPrices={ownPrices}
          canPick={pickImages !== undefined}
          imagePlanOnly={props.imagePlanOnly ?? false}
          selected={selected}
          select={onSelectedChange}
          actions={actions}
        />
        {/* It gets shorter with each value. Above the table, the row that is being filled in would move. */}
        {planned && <MissingData skus={skus} />}
      </div>
      {act && (
        <BuilderPriceTool
          key={item.id}
          item={item}
          ownPrices={ownPrices}
          id={item.builder_id ?? item.id}
          editable={editable}
          act={act}
          apply={apply}
          selected={selected}
        />
      )}
      {props.copyProps && (
        <BuilderSkuCopyPanel item={item} editable={editable} selected={selected} host={props.copyProps} />
      )}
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
