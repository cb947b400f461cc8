/*
 * Puts together the planning view of a listing's images: the line of open points with its folds,
 * the wall of frames, the drawer for one image and the dialog that chooses photos for SKUs. What
 * it shows of the plan comes from the edited draft in the product's state, and restoring images
 * writes back through editDraft. The caller holds which image is open, the page state holds the
 * open folds, and only the SKUs awaiting a photo are local state. goTo leads from an open point to
 * the one of these places, or to the other page, where it is settled.
 */
import { useState } from 'react';
import { acceptedImages, hasOneclickImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { ImageDraft, PlanMaterial } from '../../../../contract/images/plan-draft.ts';
import { IMAGE_KINDS, type ImageSlot, KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { ActionButton, changeAround } from '../../../kit/actions/index.ts';
import { localImageUrl } from '../../../kit/local-image.ts';
import { usePageState, writePageState } from '../../../kit/page-state.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import type { PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { PHOTOS_PLACE } from '../../photos/change-photos.ts';
import { ChoosePhoto } from '../../photos/choose-photo.tsx';
import { distinctNames } from '../../photos/sku-names.ts';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import { wantedFacts } from '../../sections/basic/facts.ts';
import type { SectionProps } from '../../sections/section.ts';
import { showSku } from '../../sections/texts/sku-focus.ts';
import { editDraft, editedDraft, isHandedOver } from '../edit-planned-images.ts';
import { frameTexts } from '../frame-texts.ts';
import { ImageDrawer } from '../image-drawer.tsx';
import type { MadeImage } from '../reused-images.ts';
import { Wall, type WallFrame } from '../wall.tsx';
import { ContentSources } from './content-sources.tsx';
import { useCurrentImages } from './current-images.ts';
import { lackOf, openPoints, type WayOut } from './missing-in-images.ts';
import { type Fold, PointsLine } from './missing-line.tsx';
import { PlannedImage, PlannedImageSteps } from './planned-image.tsx';
import { StyleReferences, styleNote } from './style-references.tsx';
import { AdoptedSteps } from './suite-menu.tsx';
import { SuitePhotos } from './suite-photos.tsx';
import './planning.css';

export { lackOf } from './missing-in-images.ts';
export { createVersion, SuiteMenu } from './suite-menu.tsx';
export { SuiteVersions } from './suite-versions.tsx';

interface Props extends SectionProps {
  job: PlannedJob;
  /** What earlier orders have made of these images, by their ids. */
  made?: ReadonlyMap<string, MadeImage>;
  /** The id of the image that is open in the drawer. */
  chosen?: string;
  /**
   * Without an id, no image is chosen.
   */
  choose(id?: string): void;
}

/** The page state with the keys of the open folds. */
export function foldsOf({ id }: Pick<PlannedJob, 'id'>): string {
  // The job's id is part of the key, so each job keeps its own open folds.
  return `images.folds:${id}`;
}

/** The images of a listing while the seller plans them: what each says and shows, and what it still needs. */
export function PlannedSuite({ product, job, navigate, made, chosen, choose }: Props) {
  const state = useProduct(product);
  const photos = useProductPhotos(product, job);
  useCurrentImages(product, job);
  const [open, setOpen] = usePageState<string[]>(foldsOf(job), []);
  /** The ids of the SKUs for which the seller chooses a photo. */
  const [choosing, choosePhotoFor] = useState<string[] | null>(null);
  const draft = editedDraft(state);
  // Has to stay below the hooks: React needs them to run in the same order at each render, with a
  // draft or without.
  if (!draft) return null;

  const isAdopted = isHandedOver(job);
  // Once the images are handed over, they are locked here even if the rest of the product can
  // still be edited.
  const editable = state.editable && !isAdopted;
  const frames = framesOf(draft, photos, made);
  // Looked up again at each render. An id that is no longer in the draft gives undefined, and the
  // drawer then gets neither content nor steps.
  const image = draft.images.find(({ id }) => id === chosen);
  const lack = image && lackOf(image, draft);
  // The two lists share no image and together make up deleted_images. Each has its own button
  // below.
  const { main, removed } = removedImages(draft, job);
  // The seller can take them out of the listing again.
  const hasMadeMain = acceptedImages(job.preparation, job).length > 0;
  // The field that a way carries decides where it leads; one without skus, fold or page names an
  // image. A fold joins those that are open already, and the Set keeps its key from being listed
  // twice.
  const goTo = (way: WayOut) => {
    if ('skus' in way) choosePhotoFor(way.skus);
    else if ('fold' in way) setOpen(folds => [...new Set([...folds, way.fold])]);
    else if ('page' in way) {
      // What the next page should point out is written down before navigating, so that it is there
      // when the page opens.
      if ('facts' in way) writePageState(wantedFacts(job.id), way.facts);
      if ('sku' in way && way.sku) showSku(job, way.sku);
      void navigate(way.page);
    } else choose(way.image);
  };
  const shared = { product, job, draft, photos, editable };
  const folds: Fold[] = [
    { key: 'sources', title: '内容来源', content: <ContentSources draft={draft} /> },
    {
      key: 'photos',
      title: '商品照片',
      note: photos && `${photos.length}张素材`,
      content: <SuitePhotos {...shared} />,
    },
    { key: 'styles', title: '风格参考', note: styleNote(draft), content: <StyleReferences {...shared} /> },
  ];
  // The restore button in the main section passes main and the one below the wall passes removed,
  // so bringing back deleted images doesn't bring back main images that one-click ones replace. In
  // the drawer's tag, a lack comes before 已做好, and that before 已采用. The key on PlannedImage makes
  // React build it anew for each image, so no state of one image carries over to the next.
  return (
    <>
      {/* The dialog shows its own. */}
      {!choosing && <OutcomeLine outcome={state.outcomes[PHOTOS_PLACE]} />}
      <PointsLine
        points={openPoints(state)}
        adopted={isAdopted && <AdoptedSteps product={product} />}
        folds={folds}
        open={open}
        setOpen={setOpen}
        goTo={goTo}
        choose={choose}
        frames={frames}
      />
      {main.length > 0 && (
        <div className="image-wall">
          <section aria-label={KIND_NAMES.main}>
            <h3>{KIND_NAMES.main}</h3>
            <div className="suite-line">
              <span className="hint">
                {hasMadeMain
                  ? '商品已有一键主图，这里不再规划。'
                  : '商品里已经没有一键主图，这里也还没有规划主图。'}
              </span>
              {editable && (
                <ActionButton
                  size="small"
                  icon={null}
                  onClick={({ currentTarget }) => changeAround(currentTarget, () => restore(draft, main))}
                >
                  {hasMadeMain ? '仍要规划' : '规划主图'}
                </ActionButton>
              )}
            </div>
          </section>
        </div>
      )}
      <Wall frames={frames} countOf={own => `${own.length} 张`} chosen={chosen} choose={choose} />
      {removed.length > 0 && editable && (
        <ActionButton
          size="small"
          onClick={({ currentTarget }) => changeAround(currentTarget, () => restore(draft, removed))}
        >
          恢复已删除的 {removed.length} 张图片
        </ActionButton>
      )}
      <ImageDrawer
        frames={frames}
        chosen={chosen}
        choose={choose}
        tag={
          <StatusTag kind={lack ? 'warning' : 'neutral'}>
            {lack ?? (made?.has(chosen ?? '') ? '已做好' : isAdopted ? '已采用' : '未制作')}
          </StatusTag>
        }
        footer={
          image &&
          editable && (
            <PlannedImageSteps product={product} job={job} draft={draft} image={image} choose={choose} />
          )
        }
      >
        {image && <PlannedImage key={image.id} {...shared} image={image} goTo={goTo} />}
      </ImageDrawer>
      {choosing && (
        <ChoosePhoto product={product} photos={photos} skus={choosing} close={() => choosePhotoFor(null)} />
      )}
    </>
  );

  /** At the end of their kind. */
  function restore({ images, deleted_images }: ImageDraft, restored: ImageSlot[]): void {
    const placeOf = ({ kind }: ImageSlot) => IMAGE_KINDS.indexOf(kind);
    // The sort is stable and the restored images stand last in the joined list, so within a kind
    // they stay behind the others: detail images A and C with B restored give A, C, B.
    const all = [...images, ...restored].toSorted((a, b) => placeOf(a) - placeOf(b));
    // Both lists change in one edit, so an image is never in both or in neither. The filter
    // compares objects, not ids: restored has to hold the very objects from deleted_images, since
    // copies would be added above and yet stay deleted here.
    editDraft(product, {
      images: all,
      deleted_images: deleted_images.filter(image => !restored.includes(image)),
    });
  }
}

/** The seller hasn't removed the main images that are left out because some were made with one click. */
function removedImages(
  { images, deleted_images }: ImageDraft,
  { preparation }: PlannedJob,
): Record<'main' | 'removed', ImageSlot[]> {
  const isMain = ({ kind }: ImageSlot) => kind === 'main';
  // As soon as the draft has a main image of its own, deleted main images count as removed by the
  // seller. With one-click images and 2 main and 1 detail image deleted, main gets 2 and removed
  // 1; with a planned main image, main is empty and removed gets all 3.
  const areLeftOut = hasOneclickImages(preparation) && !images.some(isMain);
  const main = areLeftOut ? deleted_images.filter(isMain) : [];
  return { main, removed: deleted_images.filter(image => !main.includes(image)) };
}

/**
 * Keeps the order of the draft, which PointsLine depends on: it numbers an image by its place
 * among the frames.
 */
function framesOf(draft: ImageDraft, photos: PlanMaterial[] = [], made: Props['made']): WallFrame[] {
  const names = distinctNames(draft.sku_display.rows);
  const frameOf = (image: ImageSlot): WallFrame => {
    const { id, kind, reference_ids } = image;
    const texts = frameTexts(image, names);
    const lack = lackOf(image, draft);
    // A finished picture wins over what the plan lacks: the frame is returned here without a
    // warning tag, though the drawer still names the lack.
    const src = made?.get(id)?.src;
    // Without it, the seller would look for the finished images, and for the new ones among them.
    if (src) return { id, kind, ...texts, picture: localImageUrl(src) };
    // An image with a lack gets the warning tag and no picture. One without words or a lack
    // borrows the photo of its first reference id, and its picture stays undefined if that photo
    // isn't found. One with words and no lack gets just its texts.
    return {
      id,
      kind,
      ...texts,
      // An image without words shows the product as its photo does.
      ...(texts.words.length === 0 &&
        !lack && {
          isPhoto: true,
          picture: photos.find(({ asset_id }) => asset_id === reference_ids[0])?.data_url,
        }),
      ...(lack && { tag: { text: lack, kind: 'warning' } }),
    };
  };
  return draft.images.map(frameOf);
}
