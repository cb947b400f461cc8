/*
 * Draws the builder card in which the product itself is described. The draft comes in as a prop
 * and changes go out through the editor: single edits by editBuilderForm, larger ones by
 * applyWithUndo. Error boundaries reset with the draft's id, and the attribute and SKU parts are
 * also keyed by it, so their local state does not pass from one draft to the next. For a published
 * draft, the tools that rewrite or add content are left out.
 */
import { Alert, Input } from 'antd';
import { memo, useCallback, useDeferredValue, useState } from 'react';
import { LONGEST_TITLE } from '../../contract/limits.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import { typedTitle } from '../../contract/listings/emoji-and-length.ts';
import { builderSkuIssues } from '../../contract/readiness/index.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { Card } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { useTypedText } from '../kit/typed-text.ts';
import { AttributePanel, CategoryPathSelects } from './attributes/index.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import { isPublished } from './draft-standing.ts';
import { AutoTidyTool, BuilderTitleTool } from './item-tools/index.ts';
import { BulkSkusSection } from './paste-skus-section.tsx';
import { pickImages } from './pick-images.ts';
import { Qualifications } from './qualifications.tsx';
import { BatchToolsButton, SkuTableEditor, useBatchTools } from './sku-table/index.ts';
import { storePrices } from './store-prices-and-stocks.ts';
import './product-card.css';

interface Props {
  draft: Draft;
  editable: boolean;
  editor: DraftEditor;
}

interface CardProps extends Props {
  /**
   * Missing or null is treated as no stores when the prices of single stores are worked out.
   */
  stores?: StoreRecord[] | null;
}

/** The product's title, category, attributes, SKUs and certificates. */
export const ProductCard = memo(({ draft, editable, editor, stores }: CardProps) => {
  const { form, dimension_notices = [] } = draft;
  // Takes away the tidy tool and the bulk paste below. Qualifications stay for a published draft
  // when it has some.
  const isDone = isPublished(draft);
  // A falsy result leaves out the hint under the SKU table.
  const ownPrices = storePrices(form, stores ?? []);
  return (
    <Card
      title="2. 填写商品"
      className="product-card"
      actions={
        !isDone && (
          <RegionErrorBoundary region="TaskBuilder.Tidy" resetKey={draft.id}>
            <AutoTidyTool
              item={draft}
              editable={editable}
              signature={editor.signature}
              act={editor.runBuilderAction}
              apply={editor.applyWithUndo}
            />
          </RegionErrorBoundary>
        )
      }
    >
      {dimension_notices.length > 0 && <Alert type="warning" showIcon title={dimension_notices.join('；')} />}
      <TitleField draft={draft} editable={editable} editor={editor} />

      <section id="builder-edit-category" aria-label="类目与属性">
        <CategoryPathSelects form={form} editable={editable} change={editor.editBuilderForm} />
        <RegionErrorBoundary region="TaskBuilder.Attributes" resetKey={draft.id}>
          <AttributePanel
            key={draft.id}
            item={draft}
            editable={editable}
            change={editor.editBuilderForm}
            onState={editor.setAttributeState}
          />
        </RegionErrorBoundary>
      </section>

      <section id="builder-edit-sku" aria-label="SKU">
        <RegionErrorBoundary region="TaskBuilder.SharedSkuEditor" resetKey={draft.id}>
          <Skus key={draft.id} draft={draft} editable={editable} editor={editor} />
        </RegionErrorBoundary>
        {ownPrices && <p className="hint">单店价格：{ownPrices}</p>}
      </section>
      {!isDone && <BulkSkusSection key={draft.id} id={draft.id} editor={editor} editable={editable} />}

      {(!isDone || Boolean(form.qualifications?.length)) && (
        <Qualifications
          draft={draft.id}
          qualifications={form.qualifications}
          assets={draft.assets}
          editable={editable}
          change={editor.editBuilderForm}
        />
      )}
    </Card>
  );
});

/**
 * Keeps the typing local in useTypedText and passes it to the draft through send, after a pause of
 * 500 ms.
 */
function TitleField({ draft, editable, editor }: Props) {
  const field = useTypedText({
    value: draft.form.title ?? '',
    send(text) {
      // The edit comes before the save, so that the save finds the new title in the draft.
      editor.editBuilderForm({ title: typedTitle(text) });
      // The field has waited for the pause already. A failure of the save is shown by the editor.
      editor.saveBuilderItem().catch(() => {});
    },
    pauseMs: 500,
    sentence: true,
  });
  // The counter goes by code points, so 🎁 counts as 1 where its length is 2. Without an
  // exceedFormatter, max marks a title as too long but does not cut it.
  return (
    <section id="builder-edit-basic" aria-label="基础资料">
      <label htmlFor="builder-title">商品标题</label>
      <Input
        {...field}
        id="builder-title"
        aria-label="商品标题"
        placeholder="写清品类、卖点与规格"
        disabled={!editable}
        count={{ show: true, max: LONGEST_TITLE, strategy: text => [...text].length }}
      />
      {!isPublished(draft) && (
        <RegionErrorBoundary region="TaskBuilder.TitleTools" resetKey={draft.id}>
          <BuilderTitleTool
            item={draft}
            editable={editable}
            act={editor.runBuilderAction}
            apply={editor.applyWithUndo}
          />
        </RegionErrorBoundary>
      )}
    </section>
  );
}

/** The rows that need a look come first. */
function SkuCounts({ draft }: { draft: Draft }) {
  // Entries with an empty issues list count towards the total alone. With three entries, one of
  // which has two issues, this shows 1 / 3; with no open entry, nothing is drawn.
  const issues = builderSkuIssues(draft);
  const open = issues.filter(sku => sku.issues.length > 0).length;
  return (
    open > 0 && <strong className="product-card-open">{`SKU异常优先：${open} / ${issues.length}`}</strong>
  );
}

/**
 * Holds what the SKU table needs beyond the draft: the selected rows, the batch tools in view, and
 * the lock. The card keys it by the draft's id, so another draft starts with nothing selected.
 */
function Skus({ draft, editable, editor }: Props) {
  const [selected, select] = useState<string[]>([]);
  // Drawing hundreds of disabled fields takes long. So the whole table is locked at once, and its fields look disabled a
  // little later, or never when the action ends before that.
  const looksEditable = useDeferredValue(editable);
  // Stays the same function while the editor does, so the table does not get a new prop with each
  // render.
  const pick = useCallback(
    (images: Parameters<typeof pickImages>[1]) => void pickImages(editor, images),
    [editor],
  );
  // Taken from the editor once, at mount, and kept as one object. Both functions must therefore
  // stay usable for as long as this component is mounted, even if a new editor object is passed
  // in.
  const [copyProps] = useState({ act: editor.runBuilderAction, accept: editor.acceptBuilderItem });
  const tools = useBatchTools(draft.id);
  const isDone = isPublished(draft);
  // When editable turns false, looksEditable is still true, so inert locks the table at once. When
  // the deferred value follows, the fields are disabled and inert goes. In the other direction
  // inert stays off, and the fields stay disabled until the deferred render opens them.
  return (
    <div inert={looksEditable && !editable}>
      <SkuTableEditor
        item={draft}
        form={draft.form}
        editable={looksEditable}
        change={editor.editBuilderForm}
        apply={editor.applyWithUndo}
        fillIn={editor.fillIn}
        act={editor.runBuilderAction}
        canAdd={!isDone}
        tools={isDone ? 'none' : tools.shown}
        toolsButton={
          !isDone && (
            <>
              <BatchToolsButton tools={tools} />
              <SkuCounts draft={draft} />
            </>
          )
        }
        pickImages={pick}
        selected={selected}
        onSelectedChange={select}
        copyProps={copyProps}
      />
    </div>
  );
}
