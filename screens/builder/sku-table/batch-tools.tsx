import { type ReactNode, useEffect, useState } from 'react';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { readPageState, writePageState } from '../../kit/page-state.ts';
import { type ChangeForm, eachSku, type RunAction } from '../draft-editor/index.ts';
import { BuilderPriceTool } from '../item-tools/index.ts';
import { BuilderSkuCopyPanel, type SkuCopyHost } from '../sku-texts/index.ts';
import { arePricesApplied } from '../unapplied-price.ts';
import { BatchImage } from './batch-image.tsx';
import { BatchPrice, batchPriceKey } from './batch-price.tsx';
import { useBatchUndo } from './batch-undo.ts';
import type { SkuTableItem } from './item.ts';
import { withValues } from './row-values.ts';

/** The tools for many SKUs. Folded ones keep what the seller has typed in them. */
export type ShownTools = 'none' | 'open' | 'folded';

export interface ToolsState {
  shown: ShownTools;
  toggle(): void;
}

const BUTTON = 'sku-tools-button';

/** Has the tools open on the page that is opened next. `id` is that of the draft or the product with the SKUs. */
export function askForBatchTools(id: string): void {
  writePageState(askedKey(id), true);
}

export function useBatchTools(id: string): ToolsState {
  // A price that was typed there and not applied is still in sight when the seller comes back.
  const [shown, show] = useState<ShownTools>(() =>
    readPageState(batchPriceKey(id)) || readPageState(askedKey(id)) ? 'open' : 'none',
  );
  useEffect(() => {
    if (!readPageState(askedKey(id))) return;
    writePageState(askedKey(id));
    const button = document.querySelector<HTMLElement>(`.${BUTTON}`);
    button?.closest('section')?.scrollIntoView();
    button?.focus({ preventScroll: true });
  }, [id]);
  return {
    shown,
    toggle() {
      if (shown !== 'open') show('open');
      else if (arePricesApplied()) show('folded');
    },
  };
}

function askedKey(id: string): string {
  return `batch tools ${id}`;
}

interface ButtonProps {
  tools: ToolsState;
  disabled?: boolean;
  disabledReason?: string;
  children?: ReactNode;
}

/** Opens and closes the tools. Each page has it where its other buttons are. */
export function BatchToolsButton({ tools, children = '批量修改', ...button }: ButtonProps) {
  return (
    <ActionButton
      size="small"
      className={BUTTON}
      {...button}
      aria-expanded={tools.shown === 'open'}
      onClick={tools.toggle}
    >
      {children}
    </ActionButton>
  );
}

interface Props {
  isOpen: boolean;
  item: SkuTableItem;
  form: DraftForm;
  editable: boolean;
  /** The seller's own prices count. */
  ownPrices: boolean;
  selected: readonly string[];
  change: ChangeForm;
  apply: ChangeForm;
  act?: RunAction;
  copyProps?: SkuCopyHost;
  /** The page's button is about the texts. */
  textsFirst: boolean;
}

/** Changes many SKUs at once: their prices, their images, and the words in their texts. */
export function BatchTools({
  item,
  form,
  editable,
  ownPrices,
  selected,
  change,
  apply,
  act,
  ...props
}: Props) {
  const draft = item.builder_id ?? item.id;
  const texts = props.copyProps && (
    <BuilderSkuCopyPanel
      item={item}
      editable={editable}
      selected={selected}
      host={props.copyProps}
      isOpen={props.textsFirst}
    />
  );
  return (
    <section className="sku-batch-tools" aria-label="批量修改" hidden={!props.isOpen}>
      {props.textsFirst && texts}
      <BatchValues
        key={`${item.id} values`}
        item={item}
        form={form}
        editable={editable}
        ownPrices={ownPrices}
        selected={selected}
        change={change}
        apply={apply}
      />
      {act && (
        <BuilderPriceTool
          key={item.id}
          item={item}
          ownPrices={ownPrices}
          id={draft}
          editable={editable}
          act={act}
          apply={apply}
          selected={selected}
        />
      )}
      {!props.textsFirst && texts}
    </section>
  );
}

/** Sets a price or an image for many SKUs, and takes it back. */
function BatchValues(props: Omit<Props, 'isOpen' | 'act' | 'copyProps' | 'textsFirst'>) {
  const { item, form, editable, ownPrices, selected, change, apply } = props;
  const { skus = [] } = form;
  const ticked = skus.filter(({ id }) => selected.includes(id));
  const { keep, undo } = useBatchUndo(skus, change);
  return (
    <div className="sku-tools">
      {ownPrices ? (
        <BatchPrice
          id={item.id}
          skus={skus.length}
          editable={editable}
          setPrices={price => {
            keep('price', price, skus);
            apply(eachSku((sku): DraftSku => ({ ...sku, price })));
          }}
        />
      ) : (
        <span className="hint">售价由计价方式算出，可在“基础资料”里修改</span>
      )}
      <BatchImage
        draft={item.builder_id ?? item.id}
        skus={skus}
        assets={item.assets}
        selected={selected}
        editable={editable}
        setImages={image => {
          keep('image', image, ticked);
          change(withValues(selected, { image }));
        }}
      />
      <ActionButton disabled={!editable || !undo} disabledReason="没有可撤销的批量修改" onClick={undo}>
        撤销
      </ActionButton>
    </div>
  );
}
