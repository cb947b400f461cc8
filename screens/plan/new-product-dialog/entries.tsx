/*
 * Lays out the entries for a new product in two forms: a bare one with the places for template and
 * photos, and a full one with the name and the folds in their sections. It watches the product's
 * state and the photos, and switches from bare to full on the first sign of content. The switch
 * goes one way while the component is mounted.
 */
import { useState, useSyncExternalStore } from 'react';
import type { Navigate } from '../../kit/navigate.ts';
import { imageStartFold } from './first-image-plan.tsx';
import { Folds } from './folds.tsx';
import { materialsFold } from './materials-part.tsx';
import { NameField } from './name-field.tsx';
import type { NewProduct, NewProductState } from './new-product/index.ts';
import { PhotoSection } from './photos/index.ts';
import { referenceFold } from './reference-part.tsx';
import { TemplateField } from './template-field.tsx';

export interface EntriesProps {
  intake: NewProduct;
  state: NewProductState;
  /** The product is being created. */
  isLocked: boolean;
}

/** What the seller brings: at first only the places for template and photos, then what was read from them. */
export function Entries({ intake, state, isLocked, navigate }: EntriesProps & { navigate: Navigate }) {
  const { photos } = useSyncExternalStore(intake.photos.subscribe, intake.photos.state);
  const { template, isReading, name, nameFrom, busy } = state;
  // A name typed by the seller counts even after it is cleared; one given at the opening counts
  // unless it is empty. Other origins don't count.
  const isNamed = nameFrom === 'seller' || (nameFrom === 'opening' && name !== '');
  const isBegun = template !== null || isReading || isNamed || photos.length > 0;
  // The initial value is taken once, so a dialog that opens with content starts in the full form.
  // Setting the state during rendering makes React render again at once, and the condition, false
  // by then, prevents a loop.
  const [isEmpty, setEmpty] = useState(!isBegun);
  // Everything finds its place with the first click, and keeps it when answers come or something is removed.
  if (isEmpty && isBegun) setEmpty(false);
  // Wider than `isLocked`: the template and the reference also stop while anything is busy,
  // whereas name, materials and photos stay open until the product is being created.
  const disabled = isLocked || busy !== null;
  // The full form shows them in this order. The bare form reverses a copy and puts the image fold
  // last, so this array stays unchanged.
  const ofProduct = [materialsFold({ intake, state, isLocked }), referenceFold({ intake, state, disabled })];
  const ofImages = imageStartFold({ intake, state, isLocked });
  return (
    <div className="intake-entries" data-empty={isEmpty}>
      {isEmpty && <p>把填好的模板和商品照片一起拖到这里，也可以点下面任意一个按钮，一起选择：</p>}
      <section className="intake-part" aria-label="商品资料">
        {!isEmpty && <NameField intake={intake} state={state} isLocked={isLocked} />}
        <TemplateField intake={intake} state={state} disabled={disabled} navigate={navigate} />
        {!isEmpty && <Folds folds={ofProduct} />}
      </section>
      <section className="intake-part" aria-label="商品照片">
        <PhotoSection
          photos={intake.photos}
          bring={intake.bring}
          skus={state.skus}
          templatePhotos={state.templatePhotos}
          disabled={isLocked}
        />
        {!isEmpty && <Folds folds={[ofImages]} />}
      </section>
      {isEmpty && <Folds folds={[...ofProduct.toReversed(), ofImages]} />}
    </div>
  );
}
