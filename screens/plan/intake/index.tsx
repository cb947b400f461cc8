/*
 * Shows one intake as a modal: the entries at first, and the progress of the plan as soon as
 * `state.product` exists. Openings come through `onOpening` rather than through props, so the
 * component has to be mounted to react to them. Its parts read from `state` and act through
 * `intake`.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { ActionModal, ask } from '../../kit/actions/index.ts';
import { guardWindow } from '../../kit/keep-window-open.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { DialogFooter } from './dialog-footer.tsx';
import { ImageStart } from './image-start.tsx';
import { createNewProduct, type NewProduct, type NewProductState } from './new-product/index.ts';
import { onOpening } from './openings.ts';
import { PhotoSection } from './photos/index.ts';
import { PlanProgress } from './plan-progress.tsx';
import { ProductPart } from './product-part.tsx';
import './intake.css';

/** Takes in a new product from anywhere in the program, and has its plan generated. */
export function ProductPlanDialog({ navigate }: { navigate: Navigate }) {
  // The initializer runs once per mount. A plain call would make a new intake on each render and
  // lose what was entered.
  const [intake] = useState(() => createNewProduct(ask));
  const state = useSyncExternalStore(intake.subscribe, intake.state);
  // What `onOpening` returns becomes the cleanup of the effect, so the arrow must stay an
  // expression.
  useEffect(() => onOpening(content => void intake.open(content)), [intake]);
  useEffect(() => guardWindow(intake), [intake]);
  const { open, busy, product } = state;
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
      destroyOnHidden
    >
      <div className="intake-body">
        {product ? (
          <PlanProgress product={product} isBusy={busy !== null} />
        ) : (
          <Entries intake={intake} state={state} />
        )}
      </div>
    </ActionModal>
  );
}

interface EntriesProps {
  intake: NewProduct;
  state: NewProductState;
}

function Entries({ intake, state }: EntriesProps) {
  // After a creation with an unclear outcome the entries stay locked although nothing is busy, so
  // they can't drift from what was sent. The main button doesn't look at `inDoubt`, which leaves a
  // new attempt open.
  const locked = state.busy === 'creating' || state.inDoubt;
  return (
    <div className="intake-entries">
      <ProductPart intake={intake} state={state} locked={locked} />
      <section className="intake-part" aria-label="商品照片">
        <PhotoSection
          photos={intake.photos}
          skus={state.skus}
          templatePhotos={state.templatePhotos}
          disabled={locked}
        />
        <ImageStart intake={intake} state={state} locked={locked} />
      </section>
    </div>
  );
}
