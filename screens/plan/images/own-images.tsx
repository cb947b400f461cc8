/*
 * Shows the images of a listing that uses photos or added pictures, and offers to change to AI
 * images. The image source decides which cards appear and how the costs are worded. That wording
 * is the note of the folded view and the text of the bar at the end. One test, isShown, decides
 * what is listed, what is counted and when the empty card appears.
 */
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import { BuilderAssetThumb } from '../../builder/asset-thumb.tsx';
import { RunButton } from '../../kit/actions/index.ts';
import { Card, EmptyState } from '../../kit/page/index.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { hasPlan } from '../generate-plan.ts';
import { imageOrder, imageSource } from '../image-source.ts';
import type { PlannedJob } from '../open-product/index.ts';
import { listedPhotos } from '../photos/listed-photos.ts';
import { chooseImageSource, whySourceIsFixed } from '../plan-editor/choose-image-source.ts';
import type { Editor } from '../plan-editor/editor.ts';
import type { SectionProps } from '../sections/section.ts';
import { EarlierImages } from './earlier-images.tsx';
import { FoldedImages } from './folded-images.tsx';
import { PhotosInListing } from './photos-in-listing.tsx';
import { readPlans } from './production.ts';
import { SuiteBar } from './suite-bar.tsx';

/** The images of a listing that nobody has to make: the product's photos, or what the seller has added to the listing. */
export function OwnImages({
  editor,
  isFolded,
  ...props
}: SectionProps & { editor: Editor; isFolded: boolean }) {
  const { job, state } = editor;
  const usesPhotos = imageSource(job) === 'photos';
  const listed = new Set(job.preparation.listed_photos?.map(({ sha256 }) => sha256));
  // When photos are the source, assets with the hash of a listed photo are left out of the card of
  // existing images. For another source, all assets stay.
  const added = job.assets.filter(({ sha256 }) => !usesPhotos || !listed.has(sha256 ?? ''));
  // This hook has to run before the return for the folded view, as React needs the same hooks in
  // each render. Without an image order the key is null instead of the job's id.
  const { content: plans } = useAnswer(imageOrder(job) ? job.id : null, () => readPlans(job.id));
  const fixed = whySourceIsFixed(editor);
  const { used, madeMain } = listedPhotos(job);
  // With 3 photos used and no main images made, the outlook reads “用你的 3 张照片上架，不收费”. With none
  // used, the number is dropped.
  const own = `用你的${used.size > 0 ? ` ${used.size} 张` : ''}照片`;
  const outlook = usesPhotos
    ? `${madeMain > 0 ? `详情图和SKU图${own}` : `${own}上架`}，不收费`
    : '用商品里的图片上架，不收费';
  if (isFolded)
    return (
      <FoldedImages
        product={props.product}
        title={usesPhotos ? '商品照片用在哪里' : '商品图片'}
        note={outlook}
      />
    );
  return (
    <>
      {usesPhotos && <PhotosInListing {...props} job={job} />}
      <ListedImages job={job} assets={added} />
      {!usesPhotos && !hasImages(added) && (
        <Card title="商品图片">
          <EmptyState title="还没有图片" text="在商品填写页添加图片后，这里会列出来。" />
        </Card>
      )}
      <EarlierImages plans={plans} />
      <SuiteBar text={outlook}>
        {!fixed && (
          <RunButton
            disabled={state.work !== null || !hasPlan(job)}
            disabledReason={state.work ? '正在处理，请稍候' : '请先生成商品方案'}
            run={() => chooseImageSource(editor, 'made')}
          >
            改用AI图片
          </RunButton>
        )}
      </SuiteBar>
    </>
  );
}

/** The images that are in the listing already. */
export function ListedImages({ job, assets }: { job: PlannedJob; assets: DraftAsset[] }) {
  // The thumbnails are addressed by builder_id, so without one there is no card, even if there are
  // assets.
  if (!hasImages(assets) || !job.builder_id) return null;
  const shown = assets.filter(isShown);
  return (
    <Card title="已有图片" note={`${shown.length} 张图片`}>
      <div className="finished-images">
        {shown.map(asset => (
          <BuilderAssetThumb key={asset.id} id={job.builder_id ?? ''} asset={asset} />
        ))}
      </div>
    </Card>
  );
}

function hasImages(assets: DraftAsset[]): boolean {
  return assets.some(isShown);
}

/**
 * Unused assets stay in the job but don't count: a listing that has only those is treated as
 * having no images.
 */
function isShown({ category }: DraftAsset): boolean {
  return category !== 'unused';
}
