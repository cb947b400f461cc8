/*
 * Renders a card that shows, for one job, which photos serve as main pictures, which as detail
 * pictures and which one each SKU gets. The rows are worked out from the job on each render, and
 * useProductPhotos supplies the pictures to draw, matched by id. The only state held here is the
 * list of SKU ids that are to get a photo: a click on a SKU sets it, PhotoSteps receives the same
 * setter, and closing the dialog puts it back to null. A job without photos shows an empty state
 * with a button to add some.
 */
import { PlusOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { photoId, photosOf } from '../../../contract/products/photos.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { RunButton } from '../../kit/actions/index.ts';
import { Card, EmptyState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { PlannedJob } from '../open-product/index.ts';
import { useProduct } from '../open-product/open-products.ts';
import { OutcomeLine } from '../outcome-line.tsx';
import { addPhotos, PHOTOS_PLACE } from '../photos/change-photos.ts';
import { ChoosePhoto } from '../photos/choose-photo.tsx';
import { listedPhotos } from '../photos/listed-photos.ts';
import { SkuPhoto } from '../photos/sku-photo.tsx';
import { picturesOfSkus, skusWithoutPhoto } from '../photos/skus-without-photo.ts';
import { ProductPhoto, useProductPhotos } from '../photos/small-pictures.tsx';
import { POLICY_PLACE } from '../plan-editor/publishing-settings.ts';
import type { SectionProps } from '../sections/section.ts';
import { PhotoSteps } from './photo-steps.tsx';
import './photos-in-listing.css';

/** What buyers see of the product's photos, and where. */
export function PhotosInListing({ product, job, navigate }: SectionProps & { job: PlannedJob }) {
  const { editable, outcomes } = useProduct(product);
  // May have no value, which the code below allows for: the SKU pictures are then looked up in an
  // empty list, and each ProductPhoto gets no photo.
  const pictures = useProductPhotos(product, job);
  /** The ids of the SKUs for which the seller chooses a photo. */
  const [choosing, choose] = useState<string[] | null>(null);
  const { skus = [] } = job.form;
  // Asks the job and not the pictures, so the empty state doesn't appear merely because the
  // pictures have no value.
  const hasPhotos = photosOf(job).length > 0;
  const { main, detail, madeMain } = listedPhotos(job);
  const ofSkus = picturesOfSkus(job, pictures ?? []);
  // Stays 0 while the product can't be edited, so nobody is asked for photos that they couldn't
  // add.
  const lacking = editable ? skusWithoutPhoto(job).length : 0;
  // The detail row can hold photos of other roles. If none is a product_detail, its note says what
  // stands in: with madeMain 3 other photos, with madeMain 0 the same ones as the main row.
  const hasDetails = detail.some(({ role }) => role === 'product_detail');
  // A row stays if it has photos or a note. With madeMain 3 and no main photos, the main row
  // remains for its note; with 0 and none, it drops out. The detail row stays in either case,
  // since it has a detail photo or else a note.
  const rows = [
    { name: '主图', photos: main, note: madeMain > 0 ? `用一键主图的 ${madeMain} 张，不用照片` : '' },
    {
      name: '详情图',
      photos: detail,
      note: hasDetails ? '' : `没有细节照片，${madeMain > 0 ? '先用其他照片' : '和主图相同'}`,
    },
  ].filter(({ photos, note }) => photos.length > 0 || note);
  // An outcome at PHOTOS_PLACE hides the one at POLICY_PLACE. The dialog opens for any list in
  // choosing, even an empty one; only null keeps it closed.
  return (
    <Card
      title="商品照片用在哪里"
      note={
        <>
          不收费
          {lacking > 0 && <StatusTag status="待补齐">{lacking} 个SKU缺照片</StatusTag>}
        </>
      }
      actions={
        editable &&
        hasPhotos && <PhotoSteps job={job} editable={editable} choose={choose} navigate={navigate} />
      }
    >
      <OutcomeLine outcome={outcomes[PHOTOS_PLACE] ?? outcomes[POLICY_PLACE]} />
      {!hasPhotos ? (
        <EmptyState
          title="还没有商品照片"
          text="添加照片后，这里会列出每张照片用在哪里。"
          actions={
            <RunButton
              uiRole="functional"
              icon={<PlusOutlined />}
              disabled={!editable}
              run={() => addPhotos(product)}
            >
              添加照片
            </RunButton>
          }
        />
      ) : (
        <>
          {rows.map(({ name, photos, note }) => (
            <section key={name} className="planned-images">
              <h3>
                {name} {photos.length > 0 && <small>{photos.length} 张</small>} <small>{note}</small>
              </h3>
              <div className="finished-images">
                {photos.map(photo => (
                  <ProductPhoto
                    key={photoId(photo)}
                    photo={pictures?.find(({ id }) => id === photo.id)}
                    size={90}
                  />
                ))}
              </div>
            </section>
          ))}
          <section className="planned-images">
            <h3>
              SKU图 <small>{skus.length} 个SKU</small>
            </h3>
            <ul className="photos-of-skus">
              {skus.map(sku => (
                <li key={sku.id}>
                  <SkuPhoto
                    sku={skuLabel(sku)}
                    photo={ofSkus.get(sku.id)}
                    disabled={!editable}
                    choose={() => choose([sku.id])}
                  />
                  {skuLabel(sku)}
                </li>
              ))}
            </ul>
          </section>
        </>
      )}
      {choosing && (
        <ChoosePhoto product={product} photos={pictures} skus={choosing} close={() => choose(null)} />
      )}
    </Card>
  );
}
