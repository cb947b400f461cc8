/*
 * Shows a listing's category, attributes and SKU offers on one card, and sends the seller's edits
 * to the draft editor. The caller holds the draft and the chosen store, so a tab switch goes out
 * through a callback and comes back as a prop. Under the tab for all stores stands the full SKU
 * table, under a single store's tab only that store's offers. The button for the batch tools and
 * the SKU table share one state, which is why the button is disabled while a single store is
 * shown.
 */
import { Tabs } from 'antd';
import { useState } from 'react';
import { categoryNames, type Draft, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { LOSS } from '../../contract/money.ts';
import { isSoldAtLoss } from '../../contract/readiness/skus.ts';
import { type StoreRecord, storeLabel } from '../../contract/stores.ts';
import { AttributePanel, CategoryPathSelects } from '../builder/attributes/index.ts';
import type { DraftEditor } from '../builder/draft-editor/index.ts';
import { pickImages } from '../builder/pick-images.ts';
import { BatchToolsButton, SkuTableEditor, useBatchTools } from '../builder/sku-table/index.ts';
import { ownOffers } from '../builder/store-prices-and-stocks.ts';
import { arePricesApplied } from '../builder/unapplied-price.ts';
import { UndoButton } from '../builder/undo-button.tsx';
import { ActionButton } from '../kit/actions/index.ts';
import { Card } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { isTypingTaken } from '../kit/unsaved-texts.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { hasOwnImages } from './images-step.ts';
import { StorePrices } from './store-prices.tsx';

interface Props {
  job: PlannedJob;
  draft: Draft;
  /** Null until they have been read. */
  stores: StoreRecord[] | null;
  editable: boolean;
  /**
   * Whether there is something to take back now. The button itself stays after this turns false
   * again.
   */
  canUndo: boolean;
  editor: DraftEditor;
  /** The store whose own prices are shown. */
  chosen: string;
  /**
   * Gets a store's id or ALL_STORES, and only after typed texts are taken and prices applied. If
   * either check fails, the tab stays where it is.
   */
  choose(store: string): void;
}

/** Its table has everything about the SKUs, those of single stores only what can differ. */
export const ALL_STORES = '';

/** The product's SKUs with their prices and stocks, for all stores and for single ones. */
export function PricesAndStocksCard({
  job,
  draft,
  stores,
  editable,
  canUndo,
  editor,
  chosen,
  choose,
}: Props) {
  // Held here because the SKU table is unmounted while a single store is shown. The selection is
  // still there on return.
  const [selected, select] = useState<string[]>([]);
  // Both the button in the header and the details element set this, so either can open the
  // attributes and the other follows.
  const [showsAll, showAll] = useState(false);
  const tools = useBatchTools(draft.id);
  // It comes with the first change that can be taken back, and keeps its place from then on.
  const [hadUndo, keepUndo] = useState(canUndo);
  // Setting state while rendering makes React render again at once. The check of hadUndo ends that
  // after one extra pass.
  if (canUndo && !hadUndo) keepUndo(true);
  const { form } = draft;
  const ids = targetStores(form);
  // The caller's choice can name a store that is no longer a target. With targets A and B, a
  // chosen C falls back to ALL_STORES; so does A once it is the only target, because a single
  // store gets no tab of its own.
  const store = ids.length > 1 && ids.includes(chosen) ? chosen : ALL_STORES;
  const category = categoryNames(form);
  // The fields stay in their place while the seller changes them.
  const [hadCategory] = useState(category.every(Boolean));
  // Built once but placed by hadCategory: above the details if the category was incomplete at
  // first render, otherwise inside them.
  const categories = <CategoryPathSelects form={form} editable={editable} change={editor.editBuilderForm} />;
  // Falls back to the id when there is no label, for example for a store not found in the records.
  const nameOf = (id: string) => storeLabel(stores?.find(({ record_id }) => record_id === id)) || id;
  return (
    <Card
      title="发布配置"
      note={`${category.filter(Boolean).join(' / ') || '类目待选择'} · ${form.skus?.length ?? 0} 个SKU`}
      actions={
        <>
          {hadUndo && <UndoButton canUndo={canUndo} editor={editor} />}
          <ActionButton
            size="small"
            type="text"
            icon={null}
            aria-expanded={showsAll}
            onClick={() => showAll(!showsAll)}
          >
            查看全部资料
          </ActionButton>
          <BatchToolsButton
            tools={tools}
            disabled={store !== ALL_STORES}
            disabledReason="先选“全部店铺”，再批量修改"
          />
        </>
      }
    >
      <section id="builder-edit-category" aria-label="类目与属性" className="listing-category">
        {!hadCategory && categories}
        {/* A hint can open it, too. */}
        <details open={showsAll} onToggle={({ currentTarget }) => showAll(currentTarget.open)}>
          <summary hidden>查看全部资料</summary>
          {hadCategory && categories}
          <AttributePanel
            key={draft.id}
            item={draft}
            editable={editable}
            change={editor.editBuilderForm}
            onState={editor.setAttributeState}
          />
        </details>
      </section>
      <section id="builder-edit-sku" aria-label="价格与库存" className="listing-offers">
        {/* Also without stores, so that nothing below moves when the seller chooses them. */}
        <Tabs
          size="small"
          activeKey={store}
          onChange={key => isTypingTaken() && arePricesApplied() && choose(key)}
          items={[
            { key: ALL_STORES, label: '全部店铺' },
            ...(ids.length > 1 ? ids : []).map(id => ({
              key: id,
              label: <StoreTab name={nameOf(id)} form={form} store={id} />,
            })),
          ]}
        />
        {store ? (
          <StorePrices
            key={store}
            store={store}
            name={nameOf(store)}
            draft={draft}
            editable={editable}
            editor={editor}
          />
        ) : (
          <SkuTableEditor
            item={{ ...draft, preparation: job.preparation }}
            form={form}
            editable={editable}
            change={editor.editBuilderForm}
            apply={editor.applyWithUndo}
            fillIn={editor.fillIn}
            act={editor.runBuilderAction}
            tools={tools.shown}
            canAdd={tools.shown === 'open'}
            selected={selected}
            onSelectedChange={select}
            pickImages={hasOwnImages(job) ? images => void pickImages(editor, images) : undefined}
          />
        )}
      </section>
    </Card>
  );
}

function StoreTab({ name, form, store }: { name: string; form: DraftForm; store: string }) {
  const own = ownOffers(form, store);
  // Each SKU takes the store's own price in place of the default one, so the loss warning judges
  // what this store would charge. SKUs without an own price drop out.
  const priced = (form.skus ?? []).flatMap(sku => {
    const { price } = form.store_overrides?.[store]?.[sku.id] ?? {};
    return price ? [{ ...sku, price }] : [];
  });
  // Prices win over stocks: with 3 own offers of which 1 has a price, the tab counts 1 different
  // price; with no price among them, 3 different stocks.
  const text = priced.length > 0 ? `${priced.length} 个价格不同` : `${own} 个库存不同`;
  return (
    <>
      {name} <small>{own > 0 ? text : '使用默认值'}</small>{' '}
      {priced.some(isSoldAtLoss) && <StatusTag kind="warning">{LOSS}</StatusTag>}
    </>
  );
}
