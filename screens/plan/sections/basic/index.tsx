/*
 * Draws the basics of a product: its data, SKUs, photos and facts, as cards that share one state.
 * BasicSection waits until the job is there and hands it to Basics, which reads the photos once
 * and passes the same list to the cards that need it and to the dialog for choosing a photo. The
 * SKU card gets the setter that opens this dialog with a list of SKU ids, and closing it sets them
 * back to null.
 */
import { Alert } from 'antd';
import { useState } from 'react';
import { ClosedReasonContext } from '../../../kit/actions/index.ts';
import type { PlannedJob, ProductState } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { ChoosePhoto } from '../../photos/choose-photo.tsx';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import { closedReason } from '../closed-reason.ts';
import type { SectionProps } from '../section.ts';
import { FactsCard } from './facts-card.tsx';
import { PhotosCard } from './photos-card.tsx';
import { ProductCard } from './product-card.tsx';
import { SkuCard } from './skus/sku-card.tsx';
import './basic.css';

/** What everything else is made from: the product's name, category and attributes, its SKUs, photos and facts. */
export function BasicSection({ product, navigate }: SectionProps) {
  const state = useProduct(product);
  const { job } = state;
  if (!job) return null;
  return <Basics product={product} navigate={navigate} state={state} job={job} />;
}

/**
 * Kept apart from BasicSection because hooks can't follow its early return: here the job is
 * certain, and the photos can be read for it.
 */
function Basics({ product, navigate, state, job }: SectionProps & { state: ProductState; job: PlannedJob }) {
  const photos = useProductPhotos(product, job);
  /** The ids of the SKUs for which the seller chooses a photo. */
  const [choosing, choosePhoto] = useState<string[] | null>(null);
  const closed = closedReason(state);
  const shown = { product, state, job, photos };
  return (
    <ClosedReasonContext value={state.work ? '正在处理，请稍候' : closed}>
      {closed && <Alert type="info" showIcon title={`${closed}。`} />}
      <ProductCard {...shown} />
      <SkuCard {...shown} choosePhoto={choosePhoto} navigate={navigate} />
      <PhotosCard {...shown} />
      <FactsCard product={product} job={job} editable={state.editable} />
      {choosing && (
        <ChoosePhoto product={product} photos={photos} skus={choosing} close={() => choosePhoto(null)} />
      )}
    </ClosedReasonContext>
  );
}
