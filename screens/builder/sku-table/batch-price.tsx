import { Input, type InputRef, Tooltip } from 'antd';
import { useRef, useState } from 'react';
import { typedPrice } from '../../../contract/money.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { usePageState } from '../../kit/page-state.ts';
import { CLICKED_THROUGH } from '../../kit/refusal-tip.tsx';
import { refuseCells } from '../../kit/typed-text.ts';
import { failureText } from '../../kit/ui-report.ts';
import { UNAPPLIED_PRICE } from '../unapplied-price.ts';

interface Props {
  /** The id of the draft or the product with the SKUs. */
  id: string;
  /** How many SKUs there are. */
  skus: number;
  editable: boolean;
  setPrices(price: number): void;
}

const UNAPPLIED = '批量价格还没有应用。请点“应用到全部”，或清空这个价格';

/** Under this key, the page keeps a price that was typed and not applied. */
export function batchPriceKey(id: string): string {
  return `sku.batch-price.${id}`;
}

/** One price for all SKUs. */
export function BatchPrice({ id, skus, editable, setPrices }: Props) {
  const [text, setText] = usePageState(batchPriceKey(id), '');
  const [refusal, setRefusal] = useState('');
  const [isFocused, setIsFocused] = useState(false);
  const input = useRef<InputRef>(null);
  const empty = text.trim() === '';

  function setAll() {
    try {
      setPrices(typedPrice(text));
      setText('');
    } catch (refusal) {
      setRefusal(failureText(refusal));
    }
    // Without a price, the button is closed, and would lose the focus.
    input.current?.focus();
  }

  return (
    <div className="sku-batch">
      <Tooltip title={refusal} open={refusal !== '' && isFocused} styles={CLICKED_THROUGH}>
        <Input
          ref={input}
          className="sku-batch-price"
          aria-label="批量价格"
          {...{ [UNAPPLIED_PRICE]: empty ? undefined : UNAPPLIED }}
          placeholder="批量价格"
          inputMode="decimal"
          suffix="元"
          value={text}
          status={refusal ? 'error' : empty ? undefined : 'warning'}
          disabled={!editable}
          onPaste={event => refuseCells(event, '这里只填一个价格')}
          onFocus={() => setIsFocused(true)}
          onBlur={() => setIsFocused(false)}
          onChange={event => {
            setText(event.target.value);
            setRefusal('');
          }}
          onPressEnter={event => !empty && !event.nativeEvent.isComposing && setAll()}
        />
      </Tooltip>
      {/* Until it is pressed, no price has changed. */}
      <ActionButton
        uiRole={empty ? 'normal' : 'functional'}
        icon={null}
        disabled={!editable || empty}
        disabledReason={empty ? '请先填写批量价格' : undefined}
        onClick={setAll}
      >
        应用到全部
      </ActionButton>
      {skus > 1 && <span className="hint">替换全部 {skus} 个SKU的价格</span>}
    </div>
  );
}
