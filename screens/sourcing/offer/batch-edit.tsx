/*
 * Lets the seller type new numbers and a find-and-replace for many rows, and sends them as a
 * single batch. The fields are kept as plain text in `typed`. On confirming, `batchOf` turns them
 * into a command with just the filled-in parts, `apply` adds the keys of the given rows, and
 * `offer.send` takes it. The dialog closes after success; a failure stays below the fields until
 * the seller types again or retries.
 */
import { Checkbox, Input, Select } from 'antd';
import { type ReactNode, useRef, useState } from 'react';
import { typedNumber } from '../../../contract/money.ts';
import type { ListedRow, RowBatch, SpecLevel } from '../../../contract/sourcing/preview.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { Failure } from '../failure.tsx';
import type { OpenOffer } from '../open-offer.ts';

/**
 * Ties the dialog's submit button to the form by its id, so that Enter in a field presses it.
 */
const FORM = 'offer-batch';

/**
 * The keys are names in `NOTHING` and in the batch alike, so a new number needs an entry in both
 * constants and in `batchOf`.
 */
const NUMBERS = { multiplier: '加价系数', shipping_fee: '运费', price: '售价', stock: '库存' };

const SCOPES: { value: string; label: string; levels: SpecLevel[] }[] = [
  { value: 'both', label: '查找替换：规格一和二', levels: [0, 1] },
  { value: 'first', label: '查找替换：规格一', levels: [0] },
  { value: 'second', label: '查找替换：规格二', levels: [1] },
];

const NOTHING = {
  multiplier: '',
  shipping_fee: '',
  price: '',
  stock: '',
  find: '',
  replace: '',
  scope: 'both',
};

type Typed = typeof NOTHING;

interface Props {
  open: boolean;
  close(): void;
  offer: OpenOffer;
  rows: ListedRow[];
}

/** Changes many rows at once. What was typed stays for the next time. */
export function BatchEdit({ open, close, offer, rows }: Props) {
  const row_keys = rows.map(({ row_key }) => row_key);
  // How many rows have a price typed by hand, for the hint that these stay as they are unless the
  // box is ticked.
  const { length: typedPrices } = rows.filter(({ manual_price }) => manual_price);
  const [typed, setTyped] = useState(NOTHING);
  const [replacesPrices, setReplacesPrices] = useState(false);
  const [failure, setFailure] = useState('');
  const fields = useRef<HTMLFormElement>(null);
  // An old failure no longer fits the changed input, so it goes with the first edit.
  const type = (part: Partial<Typed>) => {
    setTyped({ ...typed, ...part });
    setFailure('');
  };
  // `replace` and `scope` don't count: a replacement without a search text changes nothing, and
  // the scope has a value from the start.
  const isEmpty = [...Object.keys(NUMBERS), 'find'].every(name => typed[name as keyof Typed].trim() === '');

  async function apply(): Promise<void> {
    setFailure('');
    try {
      // Closing waits for the answer. If the batch is refused, the dialog stays open with what was
      // typed.
      await offer.send({ batch: { ...batchOf(typed, replacesPrices), row_keys } });
      close();
    } catch (reason) {
      setFailure(userErrorText(reason));
    }
  }

  return (
    <ActionModal
      open={open}
      width={440}
      title={`批量修改（将修改 ${row_keys.length} 个SKU）`}
      okText="修改"
      // Enter in the form presses this button.
      okButtonProps={{
        htmlType: 'submit',
        form: FORM,
        disabled: isEmpty,
        title: isEmpty ? '请先填写要修改的内容' : undefined,
      }}
      cancelText="取消"
      afterOpenChange={isOpen => isOpen && fields.current?.querySelector('input')?.focus()}
      onCancel={close}
      onOk={apply}
    >
      <form id={FORM} className="offer-batch" ref={fields} onSubmit={event => event.preventDefault()}>
        {Object.entries(NUMBERS).map(([name, label]) => (
          <Captioned key={name} caption={`${label}（留空不修改）`}>
            <Input
              inputMode="decimal"
              value={typed[name as keyof Typed]}
              onChange={({ target }) => type({ [name]: target.value })}
            />
          </Captioned>
        ))}
        <Select
          aria-label="替换哪个规格"
          value={typed.scope}
          options={SCOPES.map(({ value, label }) => ({ value, label }))}
          onChange={scope => type({ scope })}
        />
        <div className="offer-replace">
          <Input
            aria-label="查找"
            placeholder="查找"
            value={typed.find}
            onChange={({ target }) => type({ find: target.value })}
          />
          换成
          <Input
            aria-label="替换成"
            placeholder="留空则删除"
            value={typed.replace}
            onChange={({ target }) => type({ replace: target.value })}
          />
          <small className="hint">数字和单位不能这样改。</small>
        </div>
        <Checkbox checked={replacesPrices} onChange={({ target }) => setReplacesPrices(target.checked)}>
          手填的售价也重新计算
        </Checkbox>
        {typedPrices > 0 && <small className="hint">不勾选时，{typedPrices} 个手填的售价不变。</small>}
        <Failure text={failure} />
      </form>
    </ActionModal>
  );
}

function Captioned({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the field is its child
    <label>
      <span>{caption}</span>
      {children}
    </label>
  );
}

/** Only what the seller has filled in. */
function batchOf(typed: Typed, replace_manual_price: boolean): Omit<RowBatch, 'row_keys'> {
  // `find` and `replace` go out untrimmed, unlike the numbers, so spaces in them count.
  const { find, replace, scope } = typed;
  const stock = typed.stock.trim();
  const pieces = typedNumber(stock, 'pieces');
  // An empty field is left out and so changes no row. Text that `typedNumber` can't read is sent
  // as it was typed, so the failure comes from `send` and the seller reads it in the dialog.
  const amounts = (['multiplier', 'shipping_fee', 'price'] as const).flatMap(name => {
    const text = typed[name].trim();
    return text ? [[name, typedNumber(text, name === 'multiplier' ? undefined : 'yuan') ?? text]] : [];
  });
  // With only a search for A, an empty replacement and the scope `first`, this gives `find`, an
  // empty `replace` and the levels [0], but neither amounts nor stock. The empty `replace` must be
  // sent, as it deletes the found text. Stock becomes a number where it can be read, so a typed 0
  // is sent too, as long as `typedNumber` returns it as text.
  return {
    operation: 'batch',
    ...Object.fromEntries(amounts),
    ...(stock && { stock: pieces ? Number(pieces) : stock }),
    ...(find && { find, replace, levels: SCOPES.find(({ value }) => value === scope)?.levels }),
    replace_manual_price,
  };
}
