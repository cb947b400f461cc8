/*
 * Shows one product as a card: how far its plan is, a button for its details and a button that
 * removes it from the assistant. The card and its drawer share one product object, looked up by
 * id, so a read started by either reaches both. The caller owns `details` and is asked to change
 * it through `showDetails`. The card polls while the drawer is closed and stops when it opens.
 */
import { useEffect } from 'react';
import { DRAFT_GONE } from '../../../contract/recognized-messages.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { Card } from '../../kit/page/index.ts';
import { startPolling } from '../../kit/polling.ts';
import type { PlannedJob } from '../../plan/open-product/index.ts';
import { openProduct, useProduct } from '../../plan/open-product/open-products.ts';
import type { Place } from '../../plan/plan-editor/editor.ts';
import { PlanEditorDrawer } from '../../plan/plan-editor/index.tsx';
import { shownPlan } from '../../plan/plan-editor/shown-plan.ts';
import { productName } from '../../plan/products.ts';
import { QuietDeleteButton } from './delete-button.tsx';
import type { Deletion } from './use-deletion.ts';

const POLL_MS = 5000;

interface Props {
  id: string;
  /** What the plan's own drawer shows. Undefined while it is closed. */
  details?: Place;
  showDetails(place?: Place): void;
  navigate: Navigate;
  deletion: Deletion;
}

/** The product that the seller means when they name none. */
export function CurrentProduct({ id, details, showDetails, navigate, deletion }: Props) {
  const product = openProduct(id);
  const { job, readFailure } = useProduct(product);
  const isDeleted = readFailure.includes(DRAFT_GONE);
  // A deleted product counts as closed even if the caller still holds a place for it. The drawer
  // shuts without a call to `showDetails`, and the card goes on polling.
  const place = isDeleted ? undefined : details;
  const isOpen = place !== undefined;
  // The drawer reads the same product.
  useEffect(
    () => (isOpen ? undefined : startPolling({ everyMs: () => POLL_MS, read: product.read })),
    [isOpen, product],
  );

  return (
    <Card className="current-product" title={job ? `当前商品 · ${productName(job)}` : '当前商品'}>
      <p>{isDeleted ? '这个商品已经删除' : job ? standing(job) : readFailure || '正在读取…'}</p>
      <div className="controls steady-buttons">
        {!isDeleted && (
          <ActionButton size="small" onClick={() => showDetails({ part: 'contents' })}>
            展开详情
          </ActionButton>
        )}
        <QuietDeleteButton busy={deletion.busy} run={() => deletion.remove({ kind: 'current_product', id })}>
          移出助手
        </QuietDeleteButton>
      </div>
      <p className="hint">移出后，商品和方案仍会保留。</p>
      <PlanEditorDrawer
        product={product}
        place={place}
        go={showDetails}
        navigate={navigate}
        way={<ActionButton onClick={() => void navigate('plan-basic')}>打开商品方案</ActionButton>}
      />
    </Card>
  );
}

/**
 * The first case that fits wins: adopted, then a plan still to be adopted, then a proposal that
 * `shownPlan` doesn't give as a plan, then none. An unadopted plan with two entries in `skus`
 * reads “方案待采用 · 2 个SKU”; a form without `skus` counts as 0.
 */
function standing(job: PlannedJob): string {
  const { plan, isAdopted } = shownPlan(job);
  const state = isAdopted
    ? '方案已采用'
    : plan
      ? '方案待采用'
      : job.preparation.operation_plan?.proposed
        ? '方案待重做'
        : '还没有方案';
  return `${state} · ${job.form.skus?.length ?? 0} 个SKU`;
}
