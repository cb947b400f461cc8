/*
 * Shows one planned image as a form, and beside it the buttons that move or remove that image. The
 * components here keep no copy of the image: each edit is built from the draft and the slot in the
 * props and handed to editDraft, and the fields show whatever draft comes back. Photos take two
 * paths. An image of kind 'sku' follows the photo bound to its SKU, so choosing or uploading goes
 * through the functions for photos of SKUs, while the other images carry their photos in their own
 * reference_ids.
 */
import { UploadOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { useId } from 'react';
import { hasOneclickImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import type { ImageSlot, ReferenceKind } from '../../../../contract/images/planned-image.ts';
import { designedCopy } from '../../../../contract/images/texts.ts';
import type { ProductData } from '../../../../contract/products/preparation.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { addPhotoOfSku, choosePhoto } from '../../photos/change-photos.ts';
import { ProductPhoto } from '../../photos/small-pictures.tsx';
import { typedFact } from '../../sections/basic/facts.ts';
import { addPhotoFor, editDraft } from '../edit-planned-images.ts';
import { taskOf } from './content-sources.tsx';
import { openPointOf, type WayOut } from './missing-in-images.ts';
import { photoLabel, photoOption, type SuiteProps } from './suite-photos.tsx';

interface Props extends SuiteProps {
  /**
   * The slot as it stands in draft.images; edits find it there again by its id.
   */
  image: ImageSlot;
  /**
   * Receives the way out of the image's open point when the seller presses the button that carries
   * its label.
   */
  goTo(way: WayOut): void;
}

/** All that the seller can say about one planned image. */
export function PlannedImage({ product, draft, photos: readPhotos, editable, image, goTo }: Props) {
  // An image without a theme of its own gets an empty one, so the text area stays controlled from
  // the first render.
  const { id, kind, image_type, copy, manual_theme = '', reference_ids, sku_ids, needs_processing } = image;
  // Prefix for the ids that tie each label to its field, so that several of these forms on one
  // page don't share an id.
  const fieldId = useId();
  // Unread photos count as an empty list for the lookups below, but canChoose still tells the two
  // cases apart.
  const photos = readPhotos ?? [];
  // Until the photos are read, nothing tells which of them can't be taken away.
  const canChoose = editable && readPhotos !== undefined;
  // Only the first id counts: the photo lookup, the choice and the upload for a SKU image all use
  // this one.
  const [sku = ''] = sku_ids;
  const isSku = kind === 'sku';
  // The bindings lead from the id of a SKU to the id of its photo. The main photo may be null,
  // which is why the list of shared photos below may hold a null too.
  const { primary_asset_id: main, sku_bindings } = draft.material_selection;
  // Merges the given fields into this slot and passes on the whole list, with the other slots and
  // the order unchanged. It builds on the draft of this render, so fields that change together
  // belong in one call.
  const change = (edit: Partial<ImageSlot>) =>
    editDraft(product, {
      images: draft.images.map(other => (other.id === id ? { ...other, ...edit } : other)),
    });
  const ofSku = sku_bindings[sku];
  // A SKU image has one photo or none here, and its own reference_ids are not looked at. For the
  // other images the list may hold several ids, of which the first is shown as the small picture.
  const used = isSku ? (ofSku ? [ofSku] : []) : reference_ids;
  // A way out labelled 修改文字 gets no button below, because the field for the text is part of this
  // same form.
  const way = openPointOf(image, draft)?.way;
  const unconfirmed = unconfirmedTexts(image);
  // Photos that this form must not take away: their options are disabled in the multiple choice,
  // and an upload for this image doesn't replace them.
  const shared = [main, ...(image.style_ref_ids ?? [])];
  // These images keep their text field disabled even while the draft can be edited.
  const hasFixedText = isSku || image_type === 'standard_hero';
  return (
    <div className="planned-image">
      {needs_processing && (
        <p className="planned-lack">
          {sellerText(needs_processing)}
          {unconfirmed.length > 0 && editable && (
            <ActionButton
              size="small"
              uiRole="functional"
              icon={null}
              onClick={() => product.editData(data => withFeatures(data, unconfirmed))}
            >
              确认属实
            </ActionButton>
          )}
          {way && way.label !== '修改文字' && editable && (
            <ActionButton size="small" uiRole="functional" icon={null} onClick={() => goTo(way)}>
              {way.label}
            </ActionButton>
          )}
        </p>
      )}
      <div>
        <label htmlFor={`${fieldId}theme`}>本张主题 / 构图备注</label>
        <Input.TextArea
          id={`${fieldId}theme`}
          autoSize={{ minRows: 2, maxRows: 6 }}
          placeholder="本张图片主题 / 构图备注（不新增商品事实）"
          disabled={!editable}
          value={manual_theme}
          onChange={({ target }) => change({ manual_theme: target.value })}
        />
      </div>
      <div>
        <label htmlFor={`${fieldId}copy`}>图上文字</label>
        <Input.TextArea
          id={`${fieldId}copy`}
          autoSize={{ minRows: 2, maxRows: 8 }}
          placeholder={image_type === 'standard_hero' ? '标准主图不写文字' : '每行一段文字'}
          disabled={!editable || hasFixedText}
          value={typedText(copy)}
          onChange={({ target }) =>
            change({ copy: image.recipe?.design ? designedText(target.value) : target.value })
          }
        />
        <p className="hint">
          {isSku
            ? 'SKU图上的文字就是它的规格，请到“商品文案”修改。'
            : '只使用已确认事实或已采用营销文案；标准主图文案受安全规则保护。'}
        </p>
      </div>
      <div>
        <label htmlFor={`${fieldId}photos`}>照着这些照片做</label>
        <div className="planned-photos">
          <ProductPhoto
            photo={photos.find(({ asset_id }) => asset_id === used[0])}
            size={48}
            missing={used.length === 0 ? '缺照片' : undefined}
          />
          {isSku ? (
            <Select
              id={`${fieldId}photos`}
              placeholder="选择该SKU使用的真实主体图"
              disabled={!canChoose}
              labelRender={photoLabel}
              value={used[0]}
              options={photos.filter(({ role }) => role?.startsWith('product_')).map(photoOption)}
              onChange={photo => void choosePhoto(product, photo, [sku])}
            />
          ) : (
            <Select
              id={`${fieldId}photos`}
              mode="multiple"
              placeholder="选择照片"
              disabled={!canChoose}
              labelRender={photoLabel}
              value={used}
              // Every image follows the main photo, and the style that was chosen for all of its kind.
              options={photos
                .filter(({ role, asset_id }) => role !== 'unused' || used.includes(asset_id))
                .map(photo => ({ ...photoOption(photo), disabled: shared.includes(photo.asset_id) }))}
              onChange={chosen => change({ reference_ids: chosen })}
            />
          )}
        </div>
        <RunButton
          size="small"
          icon={<UploadOutlined />}
          disabled={!editable}
          run={() => (isSku ? addPhotoOfSku(product, sku) : addPhotoOfImage(product, image, shared))}
        >
          重新上传并绑定本项素材
        </RunButton>
      </div>
      <p className="hint">
        内容来源：{sourcesOf(image) || '还没有'}
        <br />
        为什么有这张：{taskOf(image).replace('：', '，') || '暂无结构化生成理由'}
      </p>
    </div>
  );
}

/** What the seller has typed for an image and nobody has confirmed yet. */
function unconfirmedTexts({ needs_processing = '' }: ImageSlot): string[] {
  // The group in the pattern keeps the matched words in the result, so the second part tells
  // whether they occurred at all. “防水”、“轻便” followed by those words gives the first part
  // “防水”、“轻便”; cutting off the outer quotes and splitting at ”、“ leaves 防水 and 轻便. This relies on
  // the note beginning with the quoted texts and on exactly these quotes and separators, so the
  // wording of the note can't change without this line.
  const [texts = '', isUnconfirmed] = needs_processing.split(/(不是已确认的资料或卖点)/);
  return isUnconfirmed ? texts.slice(1, -1).split('”、“') : [];
}

/**
 * Appends one fact per text after those that are there, and takes missing facts as an empty list.
 * Texts are not compared with the facts that exist already.
 */
function withFeatures({ facts = [] }: ProductData, texts: string[]): ProductData {
  return { facts: [...facts, ...texts.map(text => typedFact('特点', text))] };
}

/** The new photo takes the place of the one that was chosen for this image alone. */
function addPhotoOfImage(product: OpenProduct, { id, reference_ids }: ImageSlot, shared: (string | null)[]) {
  // Takes the first reference that isn't shared. With references m, a, b and m as the main photo,
  // a is replaced and b stays. If all of them are shared there is nothing to replace, and the
  // request goes out without replace_asset_id, so the photo is simply an additional one.
  const replaced = reference_ids.find(photo => !shared.includes(photo));
  return addPhotoFor(product, {
    kind: 'slot_reference',
    slot_id: id,
    ...(replaced && { replace_asset_id: replaced }),
  });
}

/** As the seller types them, also with an empty line at the end. */
function typedText(copy: string): string {
  // The stored copy may hold a backslash and an n where a line ends. Each such pair becomes a real
  // line break, so that A\nB fills two lines in the text area.
  return copy.replaceAll('\\n', '\n');
}

/**
 * Used for images whose recipe has a design: designedCopy gets one entry per typed line, blank
 * ones included. Its result comes back into the field through typedText, so the two have to agree
 * on line breaks while the seller is still typing.
 */
function designedText(typed: string): string {
  return designedCopy(typed.split('\n'));
}

/**
 * Stand in for a source that names no field. The type demands an entry for each kind, so 'asset'
 * needs one although sourcesOf filters that kind out.
 */
const SOURCE_NAMES: Record<ReferenceKind, string> = {
  selling_point: '卖点',
  audience: '人群',
  fact: '商品事实',
  sku: 'SKU',
  description: '商品描述',
  asset: '素材',
};

/** Beside the photos, which have their own field. */
function sourcesOf({ source_refs = [] }: ImageSlot): string {
  // A source of kind audience with the excerpt 露营 and no field becomes 人群：露营, and without an
  // excerpt 人群：已确认来源. With no sources the result is empty, and the form says 还没有 instead.
  return source_refs
    .filter(({ kind }) => kind !== 'asset')
    .map(({ kind, field, excerpt }) => `${field ?? SOURCE_NAMES[kind]}：${excerpt ?? '已确认来源'}`)
    .join('；');
}

interface StepsProps {
  product: OpenProduct;
  job: PlannedJob;
  draft: ImageDraft;
  image: ImageSlot;
  /**
   * Gets the id of the image to show next, or undefined when the removed one was the last of its
   * kind.
   */
  choose(id?: string): void;
}

/** Moves an image among those of its kind, or removes it. */
export function PlannedImageSteps({ product, job, draft, image, choose }: StepsProps) {
  const { images, deleted_images } = draft;
  // Places are counted within the kind, since images of different kinds may lie mixed in the
  // draft's list.
  const own = images.filter(({ kind }) => kind === image.kind);
  const place = own.findIndex(({ id }) => id === image.id);
  // Exchanges two images of one kind and leaves those between them where they are. If the list is
  // A, X, B and X is of another kind, moving B up gives B, X, A. Beyond either end there is no
  // neighbour, and nothing happens.
  const swap = (other: ImageSlot | undefined) => {
    if (!other) return;
    // Each id leads to the slot that takes its place, so one pass over the list does both halves
    // of the exchange.
    const swapped = new Map([
      [image.id, other],
      [other.id, image],
    ]);
    editDraft(product, { images: images.map(slot => swapped.get(slot.id) ?? slot) });
  };
  const remove = () => {
    // Goes on with the next image of the kind, or with the one before if this was the last: of A,
    // B, C, removing B chooses C, and removing C chooses B.
    choose((own[place + 1] ?? own[place - 1])?.id);
    // Both lists change in one edit, so the slot leaves the images and joins the deleted ones
    // together.
    editDraft(product, {
      images: images.filter(({ id }) => id !== image.id),
      deleted_images: [...deleted_images, image],
    });
  };
  // Main images that were made with one click are in the listing already.
  const isNeeded = image.kind === 'detail' || !hasOneclickImages(job.preparation);
  // Detail images need at least one left. For the other kinds that holds only as long as the job
  // has no images made with one click.
  const isLast = own.length === 1 && isNeeded;
  // Serves as both the switch and the reason: the delete button is enabled exactly when this is
  // undefined. An image of kind 'sku' can't be removed here, however many there are.
  const kept = image.kind === 'sku' ? '每个SKU都要有一张图片' : isLast ? '请至少保留一张' : undefined;
  return (
    <div className="controls">
      <ActionButton
        size="small"
        icon={null}
        disabled={place === 0}
        disabledReason="已经是第一张"
        onClick={() => swap(own[place - 1])}
      >
        上移
      </ActionButton>
      <ActionButton
        size="small"
        icon={null}
        disabled={place === own.length - 1}
        disabledReason="已经是最后一张"
        onClick={() => swap(own[place + 1])}
      >
        下移
      </ActionButton>
      <div className="controls-end">
        <ActionButton
          size="small"
          uiRole="delete"
          disabled={kept !== undefined}
          disabledReason={kept}
          onClick={remove}
        >
          删除
        </ActionButton>
      </div>
    </div>
  );
}
