import { Alert } from 'antd';
import type { JobState } from '../../../../contract/jobs.ts';
import { ClosedReasonContext } from '../../../kit/actions/index.ts';
import type { PlannedJob, ProductState } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import type { SectionProps } from '../section.ts';
import { AttributesCard } from './attributes-card.tsx';
import { FactsCard } from './facts-card.tsx';
import { ProductCard } from './product-card.tsx';
import { useProductPhotos } from './product-photos.tsx';
import { SkuCard } from './skus/sku-card.tsx';
import './basic.css';

/** Why a product can't be changed any more. */
const CLOSED: Partial<Record<JobState, string>> = {
  executing: '商品正在上架，资料不能修改',
  finished: '商品已经提交上架，资料不能再修改',
  needs_reconcile: '上架结果待核对，核对后才能修改资料',
};
const BUSY = '商品正在处理，暂时不能修改资料';

/** What everything else is made from: the product's name, category, SKUs, facts and attributes. */
export function BasicSection({ product, navigate }: SectionProps) {
  const state = useProduct(product);
  const { job } = state;
  if (!job) return null;
  return <Basics {...{ product, navigate, state, job }} />;
}

function Basics({ product, navigate, state, job }: SectionProps & { state: ProductState; job: PlannedJob }) {
  const photos = useProductPhotos(product, job);
  const closed = state.editable || state.work ? '' : (CLOSED[job.state] ?? BUSY);
  const shown = { product, state, job, photos };
  return (
    <ClosedReasonContext value={state.work ? '正在处理，请稍候' : closed}>
      {closed && <Alert type="info" showIcon title={`${closed}。`} />}
      <ProductCard {...shown} />
      <SkuCard {...shown} navigate={navigate} />
      <FactsCard product={product} job={job} editable={state.editable} />
      <AttributesCard {...shown} />
    </ClosedReasonContext>
  );
}
