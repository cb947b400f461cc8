import { linesOf } from '../../../contract/image-copy.ts';
import { IMAGE_KINDS, type ImageSlot, KIND_NAMES } from '../../../contract/image-suite.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import { BuilderAssetThumb } from '../../builder/asset-thumb.tsx';
import { Card, EmptyState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
import type { PlannedJob } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import type { SectionProps } from './section.ts';
import './images.css';

/** Images of SKUs look alike, so only the first ones are listed. */
const MOST_SKU_IMAGES = 6;

/** The images that are planned for a product, and those that it has already. */
export function ImagesSection({ product }: SectionProps) {
  const { job } = useProduct(product);
  if (!job) return null;
  const { images = [] } = planOf(job);
  return (
    <>
      <FinishedImages job={job} />
      <Card title="图片规划" note={images.length > 0 && `${images.length} 张图片`}>
        <p className="hint">
          采用方案后，制图方按这份规划制作图片，逐张验收后进入商品。也可以在商品填写页使用自己的图片。修改规划的图片工作台即将开放。
        </p>
        {images.length === 0 && (
          <EmptyState title="还没有图片规划" text="生成商品方案后，这里会列出每张图片要表达的内容。" />
        )}
        {IMAGE_KINDS.map(kind => (
          <PlannedImages key={kind} kind={kind} images={images.filter(image => image.kind === kind)} />
        ))}
      </Card>
    </>
  );
}

/** The plan under review, or else the adopted one. */
function planOf({ preparation }: PlannedJob): ProductPlan {
  const { proposed, adopted } = preparation.operation_plan ?? {};
  return (proposed?.images ? proposed : adopted) ?? {};
}

function PlannedImages({ kind, images }: { kind: ImageSlot['kind']; images: ImageSlot[] }) {
  if (images.length === 0) return null;
  const shown = kind === 'sku' ? images.slice(0, MOST_SKU_IMAGES) : images;
  const hidden = images.length - shown.length;
  return (
    <section className="planned-images">
      <h3>
        {KIND_NAMES[kind]} <small>{images.length} 张</small>
      </h3>
      <ol>
        {shown.map(image => (
          <PlannedImage key={image.id} image={image} />
        ))}
      </ol>
      {hidden > 0 && <p className="hint">其余 {hidden} 张与上面相同，每个SKU各一张。</p>}
    </section>
  );
}

function PlannedImage({ image }: { image: ImageSlot }) {
  const { role_label, copy, scene, needs_input, needs_processing, needs_refresh } = image;
  const missing = needs_processing || (typeof needs_input === 'string' ? needs_input : '');
  return (
    <li>
      <b>{role_label ?? KIND_NAMES[image.kind]}</b>
      <span>{linesOf(copy).join(' · ') || scene}</span>
      {needs_refresh && <StatusTag status="待更新" />}
      {(needs_input || needs_processing) && <StatusTag status="待补齐" title={missing} />}
      {missing && <small>{missing}</small>}
    </li>
  );
}

function FinishedImages({ job }: { job: PlannedJob }) {
  const assets = job.assets.filter(({ category }) => category !== 'unused');
  if (assets.length === 0 || !job.builder_id) return null;
  return (
    <Card title="已有图片" note={`${assets.length} 张图片`}>
      <div className="finished-images">
        {assets.map(asset => (
          <BuilderAssetThumb key={asset.id} id={job.builder_id ?? ''} asset={asset} />
        ))}
      </div>
    </Card>
  );
}
