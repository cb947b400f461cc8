import { Input } from 'antd';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { PRODUCT_NAME } from '../../../../contract/products/attributes-from-facts.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Card, RowActions, RowButton } from '../../../kit/page/index.ts';
import { readPageState, writePageState } from '../../../kit/page-state.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { useTypedText } from '../../../kit/typed-text.ts';
import { forgetTyping } from '../../../kit/unsaved-texts.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { changeFacts } from './attributes-from-facts.ts';
import { TYPED, typedFact, wantedFacts } from './facts.ts';
import { useFold } from './fold.tsx';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/** What texts and images may say about the product. The seller settles what nobody has confirmed yet. */
export function FactsCard({ product, job, editable }: Props) {
  const facts = (job.preparation.facts ?? []).filter(isShown);
  const open = facts.filter(isOpen);
  const { new_fact: begun } = useProduct(product).unsaved;
  const asked = wantedFacts(job.id);
  const [wanted, want] = useState(() => (readPageState(asked) as string[] | undefined) ?? []);
  // The next time, the page opens as usual.
  useEffect(() => writePageState(asked), [asked]);
  /** The name of the fact that the seller has just begun. Empty when they name it themselves. */
  const [opened, setOpened] = useState(wanted[0]);
  const adding = opened !== undefined || begun !== undefined;
  const others = wanted.filter(name => name !== opened);
  const fold = useFold(adding || facts.length === 0 || open.length > 0);
  // These come first, also after they were confirmed: no row moves while the seller goes through them.
  const [openAtFirst] = useState(() => open.map(({ id }) => id));
  const rank = ({ id }: ProductFact) => Number(!openAtFirst.includes(id));
  const change = (edit: (facts: ProductFact[]) => ProductFact[]) => changeFacts(product, job, edit);
  return (
    <Card
      title="商品事实"
      note={
        <>
          {facts.length > 0 && <span>{facts.length} 条</span>}
          {open.length > 0 && <StatusTag status="待确认">{open.length} 条待确认</StatusTag>}
        </>
      }
      actions={
        <>
          {open.length > 1 && (
            <ActionButton
              size="small"
              disabled={!editable}
              onClick={() =>
                change(facts => facts.map(fact => (isShown(fact) ? { ...fact, status: 'confirmed' } : fact)))
              }
            >
              全部确认
            </ActionButton>
          )}
          <ActionButton size="small" uiRole="add" disabled={!editable} onClick={() => setOpened('')}>
            添加事实
          </ActionButton>
          {fold.button}
        </>
      }
    >
      {facts.length === 0 && !adding && (
        <p className="hint">
          标题、文案和图片只写这里有的内容，例如材质、容量、用途。
          {!job.preparation.facts?.length && '至少需要一条。'}
        </p>
      )}
      {fold.isOpen && (
        <ul className="basic-facts">
          {facts
            .toSorted((one, other) => rank(one) - rank(other))
            .map(fact => (
              <FactRow
                key={fact.id}
                fact={fact}
                editable={editable}
                edit={edit =>
                  change(facts => facts.map(other => (other.id === fact.id ? { ...other, ...edit } : other)))
                }
                remove={() => change(facts => facts.filter(({ id }) => id !== fact.id))}
              />
            ))}
          {adding && (
            <NewFact
              key={opened}
              begun={begun ?? { field: opened ?? '', value: '' }}
              focused={opened !== undefined}
              editable={editable}
              keep={new_fact => product.keepInput({ new_fact })}
              add={fact => {
                want(wanted.filter(name => name !== fact.field));
                change(facts => [...facts, typedFact(fact.field, fact.value)]);
              }}
              close={() => setOpened(undefined)}
            />
          )}
        </ul>
      )}
      {others.length > 0 && (
        <div className="controls basic-wanted">
          <span className="hint">商品图片还缺</span>
          {others.map(name => (
            <ActionButton
              key={name}
              size="small"
              icon={null}
              disabled={!editable || begun !== undefined}
              onClick={() => setOpened(name)}
            >
              {name}
            </ActionButton>
          ))}
        </div>
      )}
    </Card>
  );
}

/** The name stands above, and the texts of SKUs in their table. */
function isShown({ id, matrix, status }: ProductFact): boolean {
  return id !== PRODUCT_NAME && !(matrix && status === 'confirmed');
}

function isOpen({ status }: ProductFact): boolean {
  return status !== 'confirmed';
}

interface RowProps {
  fact: ProductFact;
  editable: boolean;
  edit(change: Partial<ProductFact>): void;
  remove(): void;
}

function FactRow({ fact, editable, edit, remove }: RowProps) {
  const { field, value, source, status } = fact;
  // Enter begins another line.
  const { onKeyDown, ...typed } = useTypedText({
    value,
    send(text) {
      if (!text.trim()) throw new Error('事实内容不能为空，不需要的请移除');
      // What the seller has typed needs no confirmation.
      edit({ value: text.trim(), source: TYPED, status: 'confirmed' });
    },
    sentence: true,
  });
  return (
    <li>
      <div className="basic-fact-name">
        <strong>{field}</strong>
        {isOpen(fact) && <StatusTag status={status === 'conflict' ? '有冲突' : '待确认'} kind="warning" />}
      </div>
      <Input.TextArea
        {...typed}
        aria-label={`商品事实-${field}`}
        variant={isOpen(fact) ? 'outlined' : 'borderless'}
        autoSize={{ maxRows: 4 }}
        disabled={!editable}
      />
      <small title={source}>{source}</small>
      <RowActions>
        {isOpen(fact) ? (
          <RowButton
            aria-label={`确认${field}`}
            disabled={!editable}
            onClick={event => goOnAfter(() => edit({ status: 'confirmed' }), event.currentTarget)}
          >
            确认
          </RowButton>
        ) : (
          // A confirmed fact reads like plain text. Whoever takes it for that adds a second one beside the wrong one.
          <RowButton
            aria-label={`修改${field}`}
            disabled={!editable}
            onClick={event => event.currentTarget.closest('li')?.querySelector('textarea')?.select()}
          >
            修改
          </RowButton>
        )}
        <RowButton
          aria-label={`移除${field}`}
          disabled={!editable}
          onClick={event => goOnAfter(remove, event.currentTarget)}
        >
          移除
        </RowButton>
      </RowActions>
    </li>
  );
}

/** The button is gone afterwards. The focus goes to the same one of the next row, or to a text nearby. */
function goOnAfter(change: () => void, button: HTMLElement): void {
  const { textContent: action } = button;
  const card = button.closest('section');
  const row = button.closest('li');
  const rows = [row?.nextElementSibling, row, row?.previousElementSibling];
  flushSync(change);
  const left = rows.filter(row => row?.isConnected);
  const buttons = left.flatMap(row => [...(row?.querySelectorAll('button') ?? [])]);
  const same = buttons.find(({ textContent }) => textContent === action);
  const text = (row?.isConnected ? row : left[0])?.querySelector('textarea');
  (same ?? text ?? addButton(card))?.focus();
}

function addButton(card: Element | null): HTMLElement | null | undefined {
  return card?.querySelector<HTMLElement>('[data-ui-role=add]');
}

type NewFactText = Pick<ProductFact, 'field' | 'value'>;

interface NewProps {
  /** What is known of it so far. */
  begun: NewFactText;
  /** The seller has just opened it. */
  focused: boolean;
  editable: boolean;
  keep(fact?: NewFactText): void;
  add(fact: NewFactText): void;
  close(): void;
}

/** Becomes a fact as soon as it has a name and a content. Until then, what was typed stays with the product. */
function NewFact({ begun, focused, editable, keep, add, close }: NewProps) {
  const type = (part: Partial<NewFactText>) => {
    const fact = { ...begun, ...part };
    if (!fact.field || !fact.value) return keep(fact.field || fact.value ? fact : undefined);
    add(fact);
    keep();
    close();
  };
  const row = useRef<HTMLLIElement>(null);
  // A page that was just opened begins at its top, wherever the cursor is. And the cards above grow once they are read.
  useEffect(() => {
    const card = row.current?.closest('section');
    if (!focused || !card) return;
    const observer = new ResizeObserver(() => {
      if (card.contains(document.activeElement)) card.scrollIntoView({ block: 'nearest' });
    });
    for (const other of card.parentElement?.children ?? []) observer.observe(other);
    return () => observer.disconnect();
  }, [focused]);
  const field = useTypedText({ value: begun.field, send: text => type({ field: text.trim() }) });
  const value = useTypedText({
    value: begun.value,
    send: text => type({ value: text.trim() }),
    sentence: true,
  });
  return (
    <li ref={row} className="basic-new-fact">
      <Input
        {...field}
        autoFocus={focused && !begun.field}
        aria-label="事实名称"
        placeholder="名称，如：容量"
        disabled={!editable}
      />
      <Input
        {...value}
        autoFocus={focused && begun.field !== ''}
        aria-label="事实内容"
        placeholder="内容，如：640毫升"
        disabled={!editable}
        onKeyDown={(event: KeyboardEvent<HTMLElement>) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing || !value.value.trim()) return;
          // Otherwise the same key would press the button.
          event.preventDefault();
          // Leaving the field sends its text.
          addButton(event.currentTarget.closest('section'))?.focus();
        }}
      />
      <small>填好后自动保存</small>
      <RowActions>
        {/* Otherwise the fields lose the focus first, and the fact is added. */}
        <RowButton
          onMouseDown={event => event.preventDefault()}
          onClick={event => {
            forgetTyping(event.currentTarget.closest('li'));
            keep();
            close();
          }}
        >
          取消
        </RowButton>
      </RowActions>
    </li>
  );
}
