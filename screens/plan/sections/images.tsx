/*
 * Shows the images of a product in one of two ways, depending on where its listing takes them
 * from. With photos as the source, the listing's photos come first and then the finished images
 * that are not among them. Otherwise the finished images stand above a card with the plan, grouped
 * by kind, which counts what is still lacking and offers the steps to supply it. When nothing is
 * planned, the card explains why and offers a way on where there is one.
 */
import { PlusOutlined } from '@ant-design/icons';
import { useState } from 'react';
import type { DraftAsset } from '../../../contract/drafts.ts';
import { IMAGE_KINDS, type ImageSlot, KIND_NAMES } from '../../../contract/image-suite.ts';
import { hasMainPhoto, photosOf } from '../../../contract/product-photos.ts';
import { BuilderAssetThumb } from '../../builder/asset-thumb.tsx';
import { ActionButton, RunButton } from '../../kit/actions/index.ts';
import { Card, EmptyState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
import { imageSource } from '../image-source.ts';
import { imagePicture, imageWords } from '../image-words.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { ChoosePhoto } from '../photos/choose-photo.tsx';
import { addPhotos, PHOTOS_PLACE, skusWithoutPhoto } from '../photos/product-photos.ts';
import { useProductPhotos } from '../photos/small-pictures.tsx';
import { closedReason } from './closed-reason.ts';
import { PhotoSteps } from './photo-steps.tsx';
import { PhotosInListing } from './photos-in-listing.tsx';
import { plannedImages } from './planned-images.ts';
import type { SectionProps } from './section.ts';
import './images.css';

/** Images of SKUs look alike, so only the first ones are listed. */
const MOST_SKU_IMAGES = 6;

/** What the images of a product's listing are: its photos, or those that are planned and those that it has already. */
export function ImagesSection(props: SectionProps) {
  // The parts below get the job as a prop, so they need no check of their own for a product
  // without one.
  const { job } = useProduct(props.product);
  if (!job) return null;
  if (imageSource(job) !== 'photos') return <PlannedAndFinished {...props} job={job} />;
  // Photos are matched by their hash, not by an id. Without listed photos the set is empty, and
  // all the job's assets are passed on.
  const listed = new Set(job.preparation.listed_photos?.map(({ sha256 }) => sha256));
  return (
    <>
      <PhotosInListing {...props} job={job} />
      {/* What the seller has added to the listing by hand. */}
      <FinishedImages job={job} assets={job.assets.filter(({ sha256 }) => !listed.has(sha256 ?? ''))} />
    </>
  );
}

function PlannedAndFinished({ product, job, navigate }: SectionProps & { job: PlannedJob }) {
  const state = useProduct(product);
  const { editable, outcomes } = state;
  const photos = useProductPhotos(product, job);
  /** The ids of the SKUs for which the seller chooses a photo. */
  const [choosing, choose] = useState<string[] | null>(null);
  // The list comes from the image draft if that has images, else from the proposed plan, else from
  // the adopted one.
  const images = plannedImages(job);
  // Nothing can be added to a listing that was sent to its stores.
  const isClosed = closedReason(state) !== '';
  // Images of SKUs are left out here because SKUs without a photo have their own count on the next
  // line. With two waiting main images and three waiting SKU images this gives 2. A closed listing
  // gives 0 for both counts, which also hides the tags, the hint and the button that depend on
  // them.
  const waiting = isClosed ? 0 : images.filter(image => image.kind !== 'sku' && isWaiting(image)).length;
  const lacking = isClosed ? 0 : skusWithoutPhoto(job).length;
  const hasImages = images.length > 0;
  return (
    <>
      <FinishedImages job={job} assets={job.assets} />
      <Card
        title="图片规划"
        note={
          hasImages && (
            <>
              <span>{images.length} 张图片</span>
              {lacking > 0 && <StatusTag status="待补齐">{lacking} 个SKU缺照片</StatusTag>}
              {waiting > 0 && <StatusTag status="待补齐">{waiting} 张缺资料</StatusTag>}
            </>
          )
        }
        actions={
          hasImages && (
            <>
              {!isClosed && <PhotoSteps {...{ job, editable, choose, navigate }} />}
              {waiting > 0 && (
                <ActionButton size="small" onClick={() => void navigate('plan-basic')}>
                  补充商品事实
                </ActionButton>
              )}
            </>
          )
        }
      >
        <p className="hint">
          采用方案后，制图方按这份规划制作图片，逐张验收后进入商品。也可以在商品填写页使用自己的图片。修改规划的图片工作台即将开放。
        </p>
        {waiting > 0 && <p className="hint">缺资料的图片不影响采用方案。补充商品事实后，它们会自动更新。</p>}
        <OutcomeLine outcome={outcomes[PHOTOS_PLACE]} />
        {!hasImages && <NoImages {...{ product, job, navigate, editable }} />}
        {IMAGE_KINDS.map(kind => (
          <PlannedImages key={kind} kind={kind} images={images.filter(image => image.kind === kind)} />
        ))}
      </Card>
      {choosing && (
        <ChoosePhoto product={product} photos={photos} skus={choosing} close={() => choose(null)} />
      )}
    </>
  );
}

/**
 * An image waits when either field is set, whether it holds a text or a mere flag. The counts, the
 * order of SKU images, the tag and the fallback text all rely on this one test.
 */
function isWaiting({ needs_input, needs_processing }: ImageSlot): boolean {
  return Boolean(needs_input || needs_processing);
}

/** No image can be planned without a main photo. As soon as there is one, they are. */
function NoImages({
  product,
  job,
  navigate,
  editable,
}: SectionProps & { job: PlannedJob; editable: boolean }) {
  // Without an operation plan `isAdopted` is false, so the default plan stays on offer.
  const { image_plan_start, operation_plan: plan } = job.preparation;
  const isAdopted = plan?.state === '已采用方案';
  // The order of the cases matters. A blank start is the only one with a main photo that offers
  // the default plan, and only as long as no plan was adopted.
  if (hasMainPhoto(job) && image_plan_start === 'blank')
    return (
      <EmptyState
        title="还没有图片规划"
        text={
          isAdopted
            ? '采用方案时没有规划图片，请在商品填写页使用自己的图片。'
            : '录入商品时选择了空白开始。也可以按系统默认规划每张图片。'
        }
        actions={
          !isAdopted && (
            <RunButton uiRole="functional" disabled={!editable} run={() => planByDefault(product)}>
              使用系统默认规划
            </RunButton>
          )
        }
      />
    );
  // Reached only when the start was not blank. What remains after this has no main photo: the
  // seller either picks one from the photos at hand or, with none at all, adds some.
  if (hasMainPhoto(job))
    return <EmptyState title="还没有图片规划" text="生成商品方案后，这里会列出每张图片要表达的内容。" />;
  return (
    <EmptyState
      title="还没有图片规划"
      text="图片按商品的真实照片制作。有了主照片，这里会列出每张图片要表达的内容。"
      actions={
        photosOf(job).length > 0 ? (
          <ActionButton uiRole="functional" onClick={() => void navigate('plan-basic')}>
            去选主照片
          </ActionButton>
        ) : (
          <RunButton
            uiRole="functional"
            icon={<PlusOutlined />}
            disabled={!editable}
            run={() => addPhotos(product)}
          >
            添加照片
          </RunButton>
        )
      }
    />
  );
}

/**
 * Uses the place whose outcome the plan's card shows, so the result of the request appears above
 * the empty state that started it.
 */
function planByDefault(product: OpenProduct) {
  return product.act(
    'sop.preparation_image_workbench',
    { operation: 'generate', image_system_version: 2 },
    { place: PHOTOS_PLACE },
  );
}

/**
 * Called for each kind, also for those without images, which show nothing. SKU images are sorted
 * into a new list with the waiting ones first, and equal ones keep their order. A waiting image in
 * ninth place thus still makes it into the six that are listed.
 */
function PlannedImages({ kind, images }: { kind: ImageSlot['kind']; images: ImageSlot[] }) {
  if (images.length === 0) return null;
  // Of many that look alike, the seller looks at those that lack something.
  const shown =
    kind === 'sku'
      ? images
          .toSorted((one, other) => Number(isWaiting(other)) - Number(isWaiting(one)))
          .slice(0, MOST_SKU_IMAGES)
      : images;
  // Ten SKU images leave 4 hidden. For the other kinds this is 0, as they are shown in full.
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
  const { role_label, needs_input, needs_processing, needs_refresh } = image;
  // The need for processing goes before the need for input. A need for input that is only a flag
  // has no words, so the image gets its tag but no line. The line shows the first part without its
  // prefix: “缺少材质：填写材质；上传照片” becomes “填写材质”, while the tooltip keeps the whole text.
  const missing = needs_processing || (typeof needs_input === 'string' ? needs_input : '');
  // An image without words falls back to a description of its picture, but not while it waits:
  // then only the tag and what is missing are shown.
  const text = imageWords(image) || (isWaiting(image) ? '' : imagePicture(image));
  return (
    <li>
      <b>{role_label ?? KIND_NAMES[image.kind]}</b>
      {text && <span className="planned-text">{text}</span>}
      {needs_refresh && <StatusTag status="待更新" />}
      {isWaiting(image) && <StatusTag status="待补齐" />}
      {/* What the seller can do comes first. */}
      {missing && <small title={missing}>{missing.replace(/^缺少[^：]*：/, '').split('；')[0]}</small>}
    </li>
  );
}

function FinishedImages({ job, assets: all }: { job: PlannedJob; assets: DraftAsset[] }) {
  // Unused assets go first, so that neither the count in the note nor the check for an empty list
  // includes them.
  const assets = all.filter(({ category }) => category !== 'unused');
  // The thumbnails need the builder's id, so without one there is no card. The fallback to an
  // empty id further down is never reached.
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
