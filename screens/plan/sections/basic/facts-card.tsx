import { Input } from 'antd';
import type { ProductFact } from '../../../../contract/preparation.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Card, RowActions, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';

/** The fact that only repeats the product's name. */
export const PRODUCT_NAME = 'product-name';

const TYPED = '手动填写';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/** What texts and images may say about the product. The seller settles what nobody has confirmed yet. */
export function FactsCard({ product, job, editable }: Props) {
  const facts = (job.preparation.facts ?? []).filter(isShown);
  const open = facts.filter(isOpen);
  const edit = (id: string, change: Partial<ProductFact>) =>
    product.editData(({ facts = [] }) => ({
      facts: facts.map(fact => (fact.id === id ? { ...fact, ...change } : fact)),
    }));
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
              uiRole="functional"
              disabled={!editable}
              onClick={() => {
                for (const { id } of open) edit(id, { status: 'confirmed' });
              }}
            >
              全部确认
            </ActionButton>
          )}
          <ActionButton
            size="small"
            uiRole="add"
            disabled={!editable}
            onClick={() => {
              const fact = { id: crypto.randomUUID(), field: '', value: '', source: TYPED };
              product.editData(({ facts = [] }) => ({ facts: [...facts, { ...fact, status: 'confirmed' }] }));
            }}
          >
            添加事实
          </ActionButton>
        </>
      }
    >
      {facts.length === 0 ? (
        <p className="hint">标题、文案和图片只会写这里有的内容，例如材质、容量、用途。至少需要一条。</p>
      ) : (
        <ul className="basic-facts">
          {[...open, ...facts.filter(fact => !isOpen(fact))].map(fact => (
            <FactRow
              key={fact.id}
              fact={fact}
              editable={editable}
              edit={change => edit(fact.id, change)}
              remove={() =>
                product.editData(({ facts = [] }) => ({ facts: facts.filter(({ id }) => id !== fact.id) }))
              }
            />
          ))}
        </ul>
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
  const name = useTypedText({ value: field, send: text => edit({ field: text.trim() }) });
  // What the seller has typed needs no confirmation.
  const { onKeyDown, ...content } = useTypedText({
    value,
    send: text => edit({ value: text.trim(), source: TYPED, status: 'confirmed' }),
    sentence: true,
  });
  return (
    <li data-open={isOpen(fact) || undefined}>
      {source === TYPED ? (
        <Input {...name} aria-label="事实名称" placeholder="名称，如：容量" disabled={!editable} />
      ) : (
        <strong>{field}</strong>
      )}
      <Input.TextArea
        {...content}
        aria-label={`商品事实-${field}`}
        autoSize={{ maxRows: 4 }}
        disabled={!editable}
      />
      <small title={source}>{source}</small>
      <RowActions>
        {isOpen(fact) && (
          <RowButton disabled={!editable} onClick={() => edit({ status: 'confirmed' })}>
            确认
          </RowButton>
        )}
        <RowButton aria-label={`移除${field || '待填事实'}`} disabled={!editable} onClick={remove}>
          移除
        </RowButton>
      </RowActions>
      {isOpen(fact) && <StatusTag status={status === 'conflict' ? '有冲突' : '待确认'} kind="warning" />}
    </li>
  );
}
