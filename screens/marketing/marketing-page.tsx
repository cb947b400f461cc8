/*
 * Puts the marketing page together around one open plan, which its parts reach through the
 * context. `PlanArea` shows the form and the bar of that plan, or `NoPlan` while none is open. The
 * pickers are opened by state of `PlanArea`, and write what was chosen into the plan with `patch`
 * before they close. The list of tasks stands beside all this in an error boundary of its own, so
 * a failure there leaves the form on the screen.
 */
import { useEffect, useState } from 'react';
import type { DiscountedSku, MarketingItem } from '../../contract/marketing.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { ask, useFocusInPlace } from '../kit/actions/index.ts';
import { guardWindow } from '../kit/keep-window-open.ts';
import { type LeaveGuardSlot, type Navigate, useLeaveGuard } from '../kit/navigate.ts';
import { EmptyState, FailedState, LoadingState } from '../kit/page/index.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { UnreadStoresNotice } from '../kit/unread-stores-notice.tsx';
import { useStores } from '../kit/use-stores.ts';
import { PlanForm } from './form/index.tsx';
import { marketingItemKey } from './items.ts';
import { NewPlanButton, PLAN_PLACE } from './new-plan-button.tsx';
import { createOpenPlan } from './open-plan.ts';
import { OpenPlanContext, useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';
import { MarketingProductPicker, MarketingSkuPicker } from './pickers/index.tsx';
import { PlanBar } from './plan-bar.tsx';
import { PlanNotice } from './plan-notice.tsx';
import { MarketingTaskList } from './task-list/index.tsx';
import { TopRow } from './top-row.tsx';
import './marketing.css';

interface Props {
  navigate: Navigate;
  leaveGuard: LeaveGuardSlot;
}

/** A discount for many products in several stores: planned and checked here, and then handed to the assistant. */
export function MarketingPage({ navigate, leaveGuard }: Props) {
  // Created once for as long as the page is mounted. A new plan at each render would lose the
  // edits and run the effects below again.
  const [plan] = useState(() => createOpenPlan(ask));
  // `void` drops the promise of `start`, because an effect may return nothing but its cleanup.
  useEffect(() => void plan.start(), [plan]);
  useEffect(() => guardWindow(plan), [plan]);
  // `leave` is passed without its plan, as is `start` for the retry further down, so neither may
  // rely on `this`.
  useLeaveGuard(leaveGuard, plan.leave);

  return (
    <OpenPlanContext value={plan}>
      <div className="page">
        <TopRow />
        <PlanArea navigate={navigate} />
        <RegionErrorBoundary region="Marketing.Tasks">
          <MarketingTaskList />
        </RegionErrorBoundary>
      </div>
    </OpenPlanContext>
  );
}

function PlanArea({ navigate }: Pick<Props, 'navigate'>) {
  const id = useOpenPlanPart(state => state.plan?.id);
  // While some work runs, the form is `inert`: it takes neither clicks nor focus, so nothing is
  // typed into it meanwhile. The bar below stands outside and stays usable.
  const isBusy = useOpenPlanPart(state => state.work !== '');
  const { stores, ...reads } = useStores();
  const [isChoosing, setChoosing] = useState(false);
  // The setter itself goes to the form as `chooseSkus`. A key opens the choice for that item, and
  // closing it clears the key.
  const [itemKey, chooseSkusOf] = useState('');
  const place = useFocusInPlace(PLAN_PLACE);
  // Must stay below the hooks, which React needs in the same order at each render.
  if (!id) return <NoPlan />;
  // The `key` gives each plan a fresh boundary and form. Otherwise an error caught with one plan,
  // or a text left in its fields, would still be there with the next.
  return (
    <>
      <UnreadStoresNotice {...reads} navigate={navigate} />
      <div ref={place} inert={isBusy}>
        <RegionErrorBoundary key={id} region="Marketing.Form">
          <PlanForm stores={stores} chooseProducts={() => setChoosing(true)} chooseSkus={chooseSkusOf} />
        </RegionErrorBoundary>
      </div>
      <PlanBar />
      {isChoosing && stores && <ProductChoice stores={stores} close={() => setChoosing(false)} />}
      {itemKey && <SkuChoice itemKey={itemKey} close={() => chooseSkusOf('')} />}
    </>
  );
}

function NoPlan() {
  const plan = useOpenPlan();
  // The plans are undefined until they were read. After that a failure no longer replaces the
  // empty state, so the seller can still create a plan.
  const isRead = useOpenPlanPart(state => state.plans !== undefined);
  const failure = useOpenPlanPart(state => state.failure);
  return (
    <>
      <section className={isRead ? 'panel' : 'panel appears-late'}>
        {isRead ? (
          <EmptyState
            title="还没有打开营销方案"
            text="在上方选择一个方案，或新建方案。"
            actions={<NewPlanButton type="primary" uiRole="primary" />}
          />
        ) : failure ? (
          <FailedState title="没能读到营销方案" reason={failure} retry={plan.start} />
        ) : (
          <LoadingState text="正在读取营销方案…" />
        )}
      </section>
      {isRead && <PlanNotice />}
    </>
  );
}

function ProductChoice({ stores, close }: { stores: StoreRecord[]; close(): void }) {
  const plan = useOpenPlan();
  const form = useOpenPlanPart(state => state.form);
  if (!form) return null;
  // The picker hands back the complete list, which replaces the items of the plan.
  const choose = (items: MarketingItem[]) => {
    plan.patch({ items });
    close();
  };
  return <MarketingProductPicker stores={stores} form={form} onCancel={close} onOk={choose} />;
}

function SkuChoice({ itemKey, close }: { itemKey: string; close(): void }) {
  const plan = useOpenPlan();
  const items = useOpenPlanPart(state => state.form?.items);
  // Found anew at each render, so the picker gets the item as it now is, and disappears if the
  // item was removed.
  const item = items?.find(item => marketingItemKey(item) === itemKey);
  if (!items || !item) return null;
  const choose = (skus: DiscountedSku[]) => {
    // Comparing by identity works because `item` was found in these same `items`. The other items
    // stay the same objects, which spares their memoized cells a render.
    plan.patch({ items: items.map(other => (other === item ? { ...item, skus } : other)) });
    close();
  };
  return <MarketingSkuPicker item={item} onCancel={close} onOk={choose} />;
}
