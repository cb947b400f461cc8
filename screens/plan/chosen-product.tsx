/*
 * Shows one product's plan at a time and lets the seller switch to another. A polled list supplies
 * the products, while the id of the open one is kept both in component state and in browser
 * storage. A switch in the picker first asks the open product whether it may be left; the new id
 * then remounts the page through its key and is stored by an effect. A window event makes the
 * component take up the stored id again and reread the list.
 */
import { FormOutlined, PlusOutlined } from '@ant-design/icons';
import { useEffect, useState } from 'react';
import type { PlanPage } from '../../contract/pages.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { LeaveGuardSlot, Navigate } from '../kit/navigate.ts';
import { EmptyState, FailedState, LoadingState } from '../kit/page/index.ts';
import { usePolled } from '../kit/polling.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { onWindowEvent } from '../kit/window-events.ts';
import { openProductPlanDialog } from './new-product-dialog/open-dialog.ts';
import { openProduct } from './open-product/open-products.ts';
import { ProductPlanPage } from './plan-page.tsx';
import { ProductPicker } from './product-picker.tsx';
import { productName, readProducts } from './products.ts';
import { ProductRecordBoundary } from './record-boundary.tsx';
import './plan.css';

const POLL_MS = 5000;

interface Props {
  section: PlanPage;
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** The plans of the seller's products. One of them is open, in one of its sections. */
export function ProductPlanWorkspace({ section, navigate, leaveGuard }: Props) {
  const list = usePolled(POLL_MS, readProducts);
  const { content: products = [], read } = list;
  const [chosen, choose] = useState(() => readStored(SELECTED_PLAN) ?? '');
  // A stored id opens without waiting for the list. With nothing stored and a list of A and B, A
  // opens, though `chosen` itself stays empty.
  const selected = chosen || products[0]?.id || '';
  // The product that the seller sees here is the one that they mean elsewhere, too.
  useEffect(() => {
    // An empty id isn't written, so having nothing to select never overwrites the stored choice.
    if (selected) writeStored(SELECTED_PLAN, selected);
  }, [selected]);

  useEffect(
    () =>
      onWindowEvent('plan-list-changed', () => {
        // Storage comes before the state here, so an id that was stored before the event opens
        // now. With none stored, the current choice stays.
        choose(stored => readStored(SELECTED_PLAN) ?? stored);
        void read();
      }),
    [read],
  );

  async function select(id: string): Promise<void> {
    // Choosing the open product again asks nothing. A refusal leaves the selection as it was.
    if (selected && id !== selected && !(await openProduct(selected).mayLeave())) return;
    choose(id);
  }

  const picker = (
    <ProductPicker
      products={list.content}
      failure={list.failure}
      selected={selected}
      select={id => void select(id)}
    />
  );
  if (!selected) return <NoProducts {...list} />;
  // Undefined when the list has no second product to offer.
  const other = products.find(({ id }) => id !== selected);
  return (
    <ProductRecordBoundary
      key={selected}
      id={selected}
      other={other && { name: productName(other), open: () => void select(other.id) }}
    >
      <ProductPlanPage
        product={openProduct(selected)}
        section={section}
        picker={picker}
        navigate={navigate}
        leaveGuard={leaveGuard}
      />
    </ProductRecordBoundary>
  );
}

function NoProducts({ content, failure, read }: ReturnType<typeof usePolled<JobView[]>>) {
  // An empty array is truthy, so a list that was read without products lands here, and one not yet
  // read goes on below.
  if (content)
    return (
      <section className="panel">
        <EmptyState
          icon={<FormOutlined />}
          title="还没有商品方案"
          text="选择填好的资料模板和商品照片，约 2 分钟后看到整理好的方案。"
          actions={
            <ActionButton
              type="primary"
              uiRole="primary"
              size="large"
              icon={<PlusOutlined />}
              onClick={() => openProductPlanDialog()}
            >
              录入新商品资料
            </ActionButton>
          }
        />
      </section>
    );
  return (
    <section className="panel appears-late">
      {failure ? (
        <FailedState title="没能读到商品方案" reason={failure} retry={read} />
      ) : (
        <LoadingState text="正在读取商品方案…" />
      )}
    </section>
  );
}
