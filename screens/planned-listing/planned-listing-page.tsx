import { useEffect } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import type { LeaveGuardSlot, Navigate, PlanHandoff } from '../kit/navigate.ts';
import { EmptyState, ReadContent } from '../kit/page/index.ts';
import { startPolling } from '../kit/polling.ts';
import type { OpenProduct } from '../plan/open-product/index.ts';
import { openProduct, useProduct } from '../plan/open-product/open-products.ts';
import { PlanListing } from './plan-listing.tsx';
import { handoffFault } from './unusable-plan.ts';

interface Props {
  handoff: PlanHandoff;
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** How often the product is read again. Others may work on it: whoever makes its images, or another window's plan. */
const READ_MS = 5000;

/** The page on which the seller turns an adopted plan into a listing, from its stores to its publish tasks. */
export function HandoffPage(props: Props) {
  const { handoff, navigate } = props;
  const fault = handoffFault(handoff);
  if (!fault) return <PlannedListing key={handoff.product_plan_id} {...props} />;
  return (
    <div className="page builder">
      <section className="panel">
        <EmptyState
          title="商品方案没有打开"
          text={fault}
          actions={<ActionButton onClick={() => void navigate('plan-check')}>去商品方案</ActionButton>}
        />
      </section>
    </div>
  );
}

function PlannedListing(props: Props) {
  const product = openProduct(props.handoff.product_plan_id);
  const { job, readFailure } = useProduct(product);
  useReadAgain(product);
  if (job?.builder_id)
    return (
      <PlanListing key={job.builder_id} {...props} product={product} job={job} readFailure={readFailure} />
    );
  return (
    <div className="page builder">
      <section className="panel">
        <ReadContent name="商品方案" content={null} failure={readFailure} read={product.read}>
          {() => null}
        </ReadContent>
      </section>
    </div>
  );
}

function useReadAgain(product: OpenProduct): void {
  useEffect(() => startPolling({ everyMs: () => READ_MS, read: product.read }), [product]);
}
