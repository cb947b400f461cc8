/*
 * Joins the intake, which holds all state and does the work, to the modal that shows it. Openings
 * from elsewhere, dropped files and the closing of the modal go to the intake; its state comes
 * back through `useSyncExternalStore`. The body shows the entries until there is a product, and
 * from then on the progress of its plan.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { ActionModal, ask } from '../../kit/actions/index.ts';
import { guardWindow } from '../../kit/keep-window-open.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { DialogFooter } from './dialog-footer.tsx';
import { Entries } from './entries.tsx';
import { createNewProduct } from './new-product/index.ts';
import { onOpening } from './openings.ts';
import { PlanProgress } from './plan-progress.tsx';
import { useDrop } from './use-drop.ts';
import './new-product-dialog.css';

/** Takes in a new product from anywhere in the program, and has its plan generated. */
export function ProductPlanDialog({ navigate }: { navigate: Navigate }) {
  // The initializer runs once per mount, so one intake serves every opening and outlives the
  // modal's content, which is destroyed when hidden.
  const [intake] = useState(() => createNewProduct(ask));
  const state = useSyncExternalStore(intake.subscribe, intake.state);
  // What `onOpening` returns becomes the effect's clean-up, and so it is with `guardWindow` below.
  useEffect(() => onOpening(content => void intake.open(content)), [intake]);
  useEffect(() => guardWindow(intake), [intake]);
  const { open, busy, product, inDoubt } = state;
  // Entries are locked even while it is in doubt whether the product was created: changed entries
  // would no longer match what was sent.
  const isLocked = product !== null || busy === 'creating' || inDoubt;
  const dropped = useDrop(files => void intake.bring(files), isLocked);
  return (
    <ActionModal
      className="intake"
      title="新建商品方案"
      centered
      width="min(1080px, calc(100vw - 32px))"
      open={open}
      closable={busy !== 'creating'}
      onCancel={() => void intake.close()}
      footer={<DialogFooter intake={intake} state={state} navigate={navigate} />}
      modalRender={dialog => (
        <div className="intake-drop" {...dropped}>
          {dialog}
        </div>
      )}
      destroyOnHidden
    >
      <div className="intake-body">
        {product ? (
          <PlanProgress product={product} isBusy={busy !== null} />
        ) : (
          <Entries intake={intake} state={state} isLocked={isLocked} navigate={navigate} />
        )}
      </div>
    </ActionModal>
  );
}
