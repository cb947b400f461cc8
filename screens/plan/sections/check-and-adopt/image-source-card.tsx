/*
 * Lets the seller choose where the listing's images come from and names what still stands in the
 * way. The current source is read from the job; a new choice is shown at once, saved through
 * chooseImageSource and then read from the job again. Each option brings its own title, text and
 * small pictures, built from the photos in use or from the planned images. Below the options stand
 * the open points about photos, of which at most one appears at a time, and the one about
 * one-click images.
 */
import { Radio } from 'antd';
import { type ReactNode, useState } from 'react';
import { NOTHING_PAID } from '../../../../contract/images/costs.ts';
import { areAllDrawn, areOnlyPartsPainted, drawingMethod } from '../../../../contract/images/drawn-images.ts';
import { plannedImages } from '../../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import { photosOf } from '../../../../contract/products/photos.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { Card } from '../../../kit/page/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { areMadeHere, hasFinishedImages, imageProgress } from '../../image-progress.ts';
import { type ImageSource, imageSource } from '../../image-source.ts';
import { imageWords } from '../../image-words.ts';
import { lacksMethod } from '../../images/edit-planned-images.ts';
import { openSet } from '../../images/oneclick/open-sets.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { ChoosePhoto } from '../../photos/choose-photo.tsx';
import { listedPhotos } from '../../photos/listed-photos.ts';
import { photoStep, skusWithMainPhoto, skusWithoutPhoto } from '../../photos/skus-without-photo.ts';
import { ProductPhoto, useProductPhotos } from '../../photos/small-pictures.tsx';
import { OpenPoint } from '../../plan-editor/check/open-point-line.tsx';
import { chooseImageSource, whySourceIsFixed } from '../../plan-editor/choose-image-source.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { POLICY_PLACE } from '../../plan-editor/publishing-settings.ts';
import { UnreadChannels } from '../../unread-channels.tsx';

/**
 * Limits both the photos and the words of planned images. What goes beyond it is only counted, by
 * Few.
 */
const MOST_PICTURES = 4;
const PICTURE = 48;
/** More characters don't fit into a small picture. */
const LONGEST_WORD = 8;

interface Option {
  source: ImageSource;
  title: string;
  text: string;
  pictures?: ReactNode;
  /** It can't be chosen now. */
  isClosed?: boolean;
}

interface Props {
  editor: Editor;
  /** What waits for the seller among the main images that are made with one click. */
  oneclick?: string;
}

/** Where the listing's images come from. A choice is saved at once. */
export function ImageSourceCard({ editor, oneclick }: Props) {
  const { product, job, state, channels } = editor;
  const source = imageSource(job);
  const photos = useProductPhotos(product, job);
  const isSimulated = useSimulation();
  // The SKUs for which the photo dialog is open; null means that it is closed.
  const [choosing, choose] = useState<string[] | null>(null);
  // The choice while it is being saved. It takes precedence over the stored source and closes the
  // radios, so a second choice can't overtake the first.
  const [next, setNext] = useState<ImageSource>();
  // Both a reason and a switch: the text replaces the note of the card, and an empty text means
  // that the seller may choose. When it is fixed, the open points about photos are dropped as
  // well.
  const fixed = whySourceIsFixed(editor);
  const lacking = fixed ? [] : skusWithoutPhoto(job).map(({ id }) => id);
  // Decides between the points below. With a step, either the SKUs without a photo are named or,
  // if there are none, the step itself; SKUs that borrow the main photo are mentioned only without
  // a step.
  const step = fixed ? undefined : photoStep(job);
  const { main, detail, used, madeMain } = listedPhotos(job);
  const alike = fixed ? [] : skusWithMainPhoto(job);

  const own: Option = {
    source: 'added',
    title: '用商品里的图片',
    text: '在商品填写页添加，也在那里修改',
  };
  // The images added in the product are offered only while they are the current source. Once
  // another source is saved, this option is gone from the list.
  const options = [...(source === 'added' ? [own] : []), photoOption(), madeOption(editor, isSimulated)];

  // Hoisted, so it can be called in the line above, but it reads constants such as photos and
  // used. Those must stay declared before that call.
  function photoOption(): Option {
    // In the order of the listing, which begins with the main photo.
    const shown = [...used].flatMap(id => photos?.find(photo => photo.asset_id === id) ?? []);
    // Ids whose photo isn't loaded yet are passed over. The title counts all that are used, so it
    // is right even before any picture can be drawn.
    return {
      source: 'photos',
      title: used.size > 0 ? `先用这 ${used.size} 张照片` : '用自己的照片',
      text:
        photosOf(job).length === 0
          ? '还没有照片，请到“基础资料”添加'
          : `不收费，也不用再做图。${madeMain > 0 ? '用作' : `${detail === main ? '同时' : '分别'}用作主图、`}详情图和SKU图`,
      pictures: (
        <Few total={used.size}>
          {shown.slice(0, MOST_PICTURES).map(photo => (
            <ProductPhoto key={photo.id} photo={photo} size={PICTURE} />
          ))}
        </Few>
      ),
    };
  }

  const take = async (chosen: ImageSource) => {
    setNext(chosen);
    await chooseImageSource(editor, chosen);
    // From here on the job decides again. If the save has changed nothing, the radio returns to
    // the earlier source.
    setNext(undefined);
  };
  const showOneclick = () => {
    openSet(product).open('oneclick');
    return editor.navigate('plan-images');
  };
  return (
    <Card
      title="商品图片"
      note={fixed || (madeMain > 0 ? `主图用一键主图的 ${madeMain} 张，其他图片选一种` : '选一种')}
    >
      <Radio.Group
        className="image-sources"
        aria-label="商品图片"
        disabled={fixed !== '' || state.work !== null || next !== undefined}
        value={next ?? source}
        onChange={({ target }) => void take(target.value)}
      >
        {options.map(({ source, title, text, pictures, isClosed }) => (
          <Radio key={source} value={source} disabled={isClosed || undefined}>
            <span>
              <b>{title}</b>
              <small>{text}</small>
            </span>
            {pictures}
          </Radio>
        ))}
      </Radio.Group>
      {oneclick && <OpenPoint text={oneclick} button="去看图片" open={showOneclick} />}
      {step && lacking.length > 0 && (
        <OpenPoint
          text={`${lacking.length} 个SKU缺照片`}
          button="选择照片"
          disabled={!state.editable}
          open={() => choose(lacking)}
        />
      )}
      {step && lacking.length === 0 && (
        <OpenPoint text={step} button="去选主照片" open={() => editor.navigate('plan-basic')} />
      )}
      {!step && alike.length > 0 && (
        <OpenPoint
          text={`${namesOf(alike)}没有自己的照片，先用主照片`}
          button="选择照片"
          disabled={!state.editable}
          open={() => choose(alike.map(({ id }) => id))}
        />
      )}
      <OutcomeLine outcome={state.outcomes[POLICY_PLACE]} />
      <UnreadChannels channels={channels} />
      {choosing && (
        <ChoosePhoto product={product} photos={photos} skus={choosing} close={() => choose(null)} />
      )}
    </Card>
  );
}

/**
 * Only a single SKU is called by its name. Two or more are given as a number, which keeps the
 * sentence short.
 */
function namesOf(skus: DraftSku[]): string {
  const [only, ...others] = skus;
  return only && others.length === 0 ? `“${skuLabel(only)}”` : `${skus.length} 个SKU`;
}

/**
 * The first case that applies gives the text: progress, images made elsewhere, images drawn here,
 * a missing method, and only then the channels and costs. The order matters, because images that
 * are drawn entirely here need no channel and must not be closed for lack of one.
 */
function madeOption({ job, channels }: Editor, isSimulated: boolean): Option {
  // Those that lack something are made later.
  const suite = plannedImages(job);
  const images = suite.images?.filter(image => !isWaiting(image)) ?? [];
  // The space before the number belongs to the count, which gives “制作 3 张图片”, or just “制作图片” when
  // nothing is ready to be made.
  const count = images.length > 0 ? ` ${images.length} 张图片` : '图片';
  // Keeps what stands before the first separator: “A · B” and “A：B” both give “A”.
  const words = images.map(image => imageWords(image).split(/ · |[：、]/)[0] ?? '');
  // Each word appears once, which the React keys below rely on. Words that are too long are left
  // out rather than cut, and this happens before the limit, so that they don't use up one of the
  // four places.
  const shown = [...new Set(words)]
    .filter(word => word && word.length <= LONGEST_WORD)
    .slice(0, MOST_PICTURES);
  const pictures = (
    <Few total={images.length}>
      {shown.map(word => (
        <span key={word} className="planned-picture">
          {word}
        </span>
      ))}
    </Few>
  );
  const isDrawn = areAllDrawn(suite);
  const hasParts = areOnlyPartsPainted(suite);
  const isOpen = lacksMethod(job);
  // AI is named only when nothing speaks against it: the images are made here, each has a method,
  // and they are neither drawn entirely nor painted only in parts.
  const title = isDrawn || hasParts || isOpen || !areMadeHere(job) ? `制作${count}` : `AI制作${count}`;
  const option = { source: 'made', title, pictures } as const;
  const progress = imageProgress(job);
  if (progress) return { ...option, text: progress.short };
  if (!areMadeHere(job)) return { ...option, text: '由做图程序制作，做好后自动放进商品' };
  if (isDrawn) {
    // A single image of this kind is enough to ask for a suitable main photo.
    const needs = images.some(image => drawingMethod(image) === 'local_standard_hero');
    return {
      ...option,
      text: `用商品照片在本机绘制，不收费${needs ? '。主照片要有白底或透明背景' : ''}`,
    };
  }
  if (isOpen) return { ...option, text: '有图片还没有画法，选好才能做图' };
  const { usable, lack, failure } = channels;
  // Without usable channels the option is closed. After a failure its text stays empty, and the
  // card hands the channels to UnreadChannels; otherwise they are still being read.
  if (!usable) return { ...option, text: failure ? '' : '正在读取图片渠道…', isClosed: true };
  const how = hasParts ? '用商品照片在本机绘制，场景和背景由AI画。' : '';
  const costs = isSimulated ? NOTHING_PAID : '做图前先看到费用，再问你一次';
  const ask = `${how}${hasFinishedImages(job) ? '没有变化的会沿用。' : ''}${costs}`;
  // Something lacking is put in front of the costs but doesn't close the option: it can be chosen
  // first and completed later.
  return { ...option, text: lack ? `${lack}。${ask}` : ask };
}

/** The first of several pictures, and how many more there are. */
function Few({ total, children }: { total: number; children: ReactNode[] }) {
  // The length is right only while the children are a single mapped array; a second child beside
  // it would nest the array and count it as one. With seven planned images and two different
  // words, this gives +5. Photos that aren't loaded count as well, so six of them first show as
  // +6.
  const others = total - children.length;
  return (
    <span className="few-pictures">
      {children}
      {others > 0 && <small>+{others}</small>}
    </span>
  );
}
