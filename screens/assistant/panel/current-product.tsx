import { useEffect } from 'react';
import type { RememberedProduct } from '../../../contract/assistant.ts';
import { DRAFT_GONE } from '../../../contract/phrases.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { Card } from '../../kit/page/index.ts';
import { startPolling } from '../../kit/polling.ts';
import type { PlannedJob } from '../../plan/open-product/index.ts';
import { openProduct, useProduct } from '../../plan/open-product/open-products.ts';
import type { Place } from '../../plan/plan-editor/editor.ts';
import { PlanEditorDrawer } from '../../plan/plan-editor/index.tsx';
import { shownPlan } from '../../plan/plan-editor/shown-plan.ts';
import { productName } from '../../plan/product-picker.tsx';
import { ForgetButton } from './forget-button.tsx';
import type { Deletion } from './use-deletion.ts';

const POLL_MS = 5000;

interface Props {
  remembered: RememberedProduct;
  /** What the plan's own drawer shows. Undefined while it is closed. */
  details?: Place;
  showDetails(place?: Place): void;
  navigate: Navigate;
  deletion: Deletion;
}

/** The product that the seller means when they say no name. */
export function CurrentProduct({ remembered, details, showDetails, navigate, deletion }: Props) {
  const { id } = remembered;
  const product = openProduct(id);
  const { job, readFailure } = useProduct(product);
  const isDeleted = readFailure.includes(DRAFT_GONE);
  const isOpen = details !== undefined;
  // The drawer reads the same product.
  useEffect(
    () => (isOpen ? undefined : startPolling({ everyMs: () => POLL_MS, read: product.read })),
    [isOpen, product],
  );
  const name = job ? productName(job) : remembered.name;
  return (
    <Card className="current-product" title={`当前商品・${name}`}>
      <p>{isDeleted ? '这个商品已经删除' : job ? standing(job) : readFailure || '正在读取…'}</p>
      <div className="controls">
        {!isDeleted && (
          <ActionButton size="small" onClick={() => showDetails({ part: 'contents' })}>
            展开详情
          </ActionButton>
        )}
        <ForgetButton disabled={deletion.busy} run={() => deletion.remove({ kind: 'current_product', id })}>
          移出助手
        </ForgetButton>
      </div>
      <p className="hint">移出后，商品和方案仍会保留。</p>
      <PlanEditorDrawer
        product={product}
        place={details}
        go={showDetails}
        navigate={navigate}
        way={<ActionButton onClick={() => void navigate('plan-basic')}>打开商品方案</ActionButton>}
      />
    </Card>
  );
}

function standing(job: PlannedJob): string {
  const { plan, isAdopted } = shownPlan(job);
  const skus = `${job.form.skus?.length ?? 0} 个SKU`;
  if (isAdopted) return `方案已采用・${skus}`;
  if (plan) return `方案待采用・${skus}`;
  return `${job.preparation.operation_plan?.proposed ? '方案待重做' : '还没有方案'}・${skus}`;
}
