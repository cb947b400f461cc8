/*
 * Chooses what the image section shows for a product, from the state of its plan. Without a job it
 * shows nothing, and without a plan it asks for one. A plan whose images were planned one by one
 * gets only a hint, even if it is adopted. Otherwise an adopted plan gets the cards for reading,
 * and an open one those for editing.
 */
import { Card, EmptyState } from '../../../kit/page/index.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { shownPlan } from '../shown-plan.ts';
import { AdoptedDetails, DetailImages } from './detail-card.tsx';
import { AdoptedMarketing, MarketingImage } from './marketing-card.tsx';
import './image-recipes.css';

/** Which images of the plan are drawn from templates, and what stands on them. */
export function ImageRecipes({ product }: { product: OpenProduct }) {
  const { job } = useProduct(product);
  if (!job) return null;
  const { plan, isAdopted } = shownPlan(job);
  if (!plan)
    return (
      <Card title="图片规划">
        <EmptyState title="还没有商品方案" text="生成商品方案后，可以在这里选择详情图和营销主图。" />
      </Card>
    );
  // The plan takes its images from there.
  if (job.preparation.operation_plan?.image_draft?.image_plan_id)
    return <p className="hint">这个方案的图片已逐张规划，详情图和营销主图不用在这里选。</p>;
  // The cards for reading need only the plan, since they neither keep input nor save.
  if (isAdopted)
    return (
      <>
        <AdoptedDetails plan={plan} />
        <AdoptedMarketing plan={plan} />
      </>
    );
  return (
    <>
      <DetailImages product={product} plan={plan} />
      <MarketingImage product={product} job={job} plan={plan} />
    </>
  );
}
