import { Card, EmptyState } from '../../../kit/page/index.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { shownPlan } from '../shown-plan.ts';
import { DetailImages } from './detail-card.tsx';
import { MarketingImage } from './marketing-card.tsx';
import './image-recipes.css';

/** Which images of the plan are drawn from templates, and what stands on them. */
export function ImageRecipes({ product }: { product: OpenProduct }) {
  const { job } = useProduct(product);
  if (!job) return null;
  const { plan } = shownPlan(job);
  if (!plan)
    return <NothingToChoose title="还没有商品方案" text="生成商品方案后，可以在这里选择详情图和营销主图。" />;
  // The plan takes its images from there.
  if (job.preparation.operation_plan?.image_draft?.image_plan_id)
    return <NothingToChoose title="图片已经逐张规划" text="每张图片的内容都在“商品图片”里，这里不用再选。" />;
  return (
    <>
      <DetailImages product={product} plan={plan} />
      <MarketingImage product={product} job={job} plan={plan} />
    </>
  );
}

function NothingToChoose(state: { title: string; text: string }) {
  return (
    <Card title="图片规划">
      <EmptyState {...state} />
    </Card>
  );
}
