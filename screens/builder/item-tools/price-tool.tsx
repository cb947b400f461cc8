/*
 * Lets the seller raise or lower many prices at once, and places the image matching beside it. The
 * typed amount is read again on each render, and a click computes the new prices and stores them
 * as a preview. `PricePreview` shows them and applies them, after which the text returns to zero.
 * Until then the input carries an attribute and a warning which mark the change as not applied.
 */
import { Input, Select } from 'antd';
import { useState } from 'react';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { refuseCells } from '../../kit/typed-text.ts';
import { failureText } from '../../kit/ui-report.ts';
import { isTypingTaken, useIsTyping } from '../../kit/unsaved-texts.ts';
import type { ChangeForm, RunAction } from '../draft-editor/index.ts';
import { UNAPPLIED_PRICE } from '../unapplied-price.ts';
import { ImageMatchTool } from './image-match.tsx';
import {
  type ChangedPrice,
  changedPrices,
  isPriced,
  PRICE_CHANGES,
  type PriceChange,
} from './price-change.ts';
import { PricePreview } from './price-preview.tsx';
import './price-tool.css';

interface Props {
  item: Draft;
  /** The id of the draft with the images. */
  id: string;
  editable: boolean;
  act: RunAction;
  apply: ChangeForm;
  /** Ids of the ticked SKUs. */
  selected: readonly string[];
  /** The seller's own prices count. Otherwise they are calculated. */
  ownPrices?: boolean;
}

/**
 * Built from the keys of `PRICE_CHANGES`, so a new kind of change appears in the list by itself.
 */
const CHANGES = (Object.keys(PRICE_CHANGES) as PriceChange[]).map(value => ({
  value,
  label: PRICE_CHANGES[value].label,
}));

/**
 * Zero is a valid amount that changes nothing, so the field neither shows a refusal nor counts as
 * unapplied.
 */
const NO_CHANGE = '0';
const UNAPPLIED = '调价还没有应用。请点“预览新价”后应用，或改回 0';

/** Changes the prices of SKUs, and finds images for them. */
export function BuilderPriceTool({ id, act, selected, ownPrices = true, ...tool }: Props) {
  return (
    <div className="controls price-tool">
      {ownPrices && <PriceChanges {...tool} selected={selected} />}
      <ImageMatchTool {...tool} id={id} act={act} />
    </div>
  );
}

/** Changes the prices of the ticked SKUs, or of all when none is ticked. */
function PriceChanges({ item, editable, apply, selected }: Omit<Props, 'id' | 'act' | 'ownPrices'>) {
  const [change, setChange] = useState<PriceChange>('add');
  const [text, setText] = useState(NO_CHANGE);
  // Computed once at the click and not updated while the seller types. The preview itself finds
  // out whether its old prices still hold.
  const [preview, setPreview] = useState<ChangedPrice[] | null>(null);

  const skus = item.form.skus ?? [];
  // Ids in `selected` that the form no longer has are ignored. When none is left, the scope below
  // is all SKUs.
  const ticked = skus.filter(sku => selected.includes(sku.id));
  const scope = ticked.length > 0 ? ticked : skus;
  const priced = scope.filter(isPriced);
  // One SKU without a price stops the preview of the whole scope; it is not skipped silently.
  const unpriced = scope.length - priced.length;
  const { amount, refusal } = readAmount(change, text);
  // What is being typed may be just the price that is missing.
  const canTry = useIsTyping() || (priced.length > 0 && unpriced === 0);
  // A text that can't be read counts as well: its `amount` is undefined, which is not 0. A blank
  // field does not count, though it is refused as an amount.
  const isUnapplied = text.trim() !== '' && amount !== 0;
  const showPreview = () => {
    // Checked again at the click, because the button may be enabled while a text is still being
    // typed. By now the missing price may be there, or still be absent.
    if (amount !== undefined && isTypingTaken() && unpriced === 0)
      setPreview(changedPrices(priced, change, amount));
  };

  return (
    <>
      <Select
        className="price-tool-change"
        aria-label="调价方式"
        value={change}
        options={CHANGES}
        disabled={!editable}
        onChange={setChange}
      />
      <Input
        className="price-tool-amount"
        aria-label="调价幅度"
        value={text}
        suffix={PRICE_CHANGES[change].unit}
        {...{ [UNAPPLIED_PRICE]: isUnapplied ? UNAPPLIED : undefined }}
        status={refusal ? 'error' : isUnapplied ? 'warning' : undefined}
        disabled={!editable}
        onPaste={event => refuseCells(event, '这里只填一个数')}
        onFocus={event => event.target.select()}
        onChange={event => setText(event.target.value)}
      />
      <ActionButton
        disabled={!editable || amount === undefined || !canTry}
        disabledReason={refusal || (unpriced > 0 ? `有 ${unpriced} 个SKU还没有价格` : undefined)}
        onClick={showPreview}
      >
        预览新价
      </ActionButton>
      {refusal ? (
        <span className="price-tool-refusal" role="alert">
          {refusal}
        </span>
      ) : (
        <span className="price-tool-scope">
          {ticked.length > 0 ? `已勾选 ${ticked.length} 个SKU` : '未勾选时调整全部SKU'}
          {unpriced > 0 && `，${unpriced} 个还没有价格`}。
        </span>
      )}
      <PricePreview
        prices={preview}
        skus={skus}
        editable={editable}
        apply={patch => {
          // The reset belongs to applying, not to closing: after a cancel the typed amount stays,
          // and so does its warning.
          apply(patch);
          setText(NO_CHANGE);
        }}
        close={() => setPreview(null)}
      />
    </>
  );
}

/**
 * The readers throw on text they refuse. Catching that here gives rendering either an amount or a
 * message, never both.
 */
function readAmount(change: PriceChange, text: string): { amount?: number; refusal?: string } {
  try {
    return { amount: PRICE_CHANGES[change].read(text) };
  } catch (error) {
    return { refusal: failureText(error) };
  }
}
