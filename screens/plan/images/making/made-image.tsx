/*
 * Shows one ordered image in the drawer: its picture, what the check or the service has found
 * wrong, and the steps open to the seller. Which messages and buttons appear follows from the
 * state of the slot and the plan, and several of them depend on the label from `pictureState`. The
 * reason for another try is kept in the unsaved input of the product, not in this component. That
 * is how the field writes it and the separate button for one more try, which sits in the footer of
 * the drawer, reads it without the two knowing each other.
 */
import { LoadingOutlined, PictureOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { useState } from 'react';
import { isDrawnHere, isLost, NOTHING_PAID } from '../../../../contract/images/costs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { linesOf } from '../../../../contract/images/texts.ts';
import { LONGEST_REASON } from '../../../../contract/limits.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton, type ActionButtonProps } from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { localImageUrl } from '../../../kit/local-image.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { withoutServiceCode } from '../../../kit/service-code.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { DrawnImage } from '../drawn/drawn-image.tsx';
import { OutcomeInSight } from '../notices.tsx';
import { tryOnceMore } from '../start-images.ts';
import { duringStep, placeOf, useStep } from '../step-under-way.ts';
import { ImageStep } from '../suite-bar.tsx';
import {
  canBeSentBack,
  isPart,
  needsExtraTry,
  reasonFor,
  rejectImage,
  whyNotAgain,
} from './images-to-redo.ts';
import { isRefused, pictureState } from './status-of-one-image.ts';
import { OpenCall } from './unclear-charge.tsx';
import './made-image.css';

/** The id of the field. */
const REASON = 'made-image-reason';

interface Props {
  product: OpenProduct;
  plan: ConnectorPlanView;
  slot: ConnectorSlotView;
  /** The small picture, until the image itself is there. */
  picture?: string;
  /** Shows at once what has become of the image. */
  follow(): Promise<void>;
  /** Shows the image as it is planned. Missing when nobody can change it there. */
  change?(): void;
}

/** One ordered image in full: what it was planned to say, what the check has found, and what the seller can do with it. */
export function MadeImage({ product, plan, slot, picture, follow, change }: Props) {
  const { asset, src, copy, review, error, unsettled } = slot;
  const { outcomes, editable } = useProduct(product);
  // The label is compared as text below: "生成中" shows the spinner and "失败" the error. Whoever
  // rewords it has to change those comparisons too.
  const { text } = pictureState(plan, slot);
  const words = linesOf(copy);
  // Only an explicit false counts. An image that hasn't been checked yet has no faults, and keeps
  // showing its planned words.
  const faults = review?.passed === false ? review.checks.issues.map(sellerText) : [];
  // The last block has two ways. An image drawn on this computer goes to DrawnImage, and gets no
  // field for a reason. Another one gets the field if it can be sent back or has no try left. The
  // outcome at the end is read from the place of this slot, the same one that OneMoreTry passes
  // on, so a failed click is explained right at the image.
  return (
    <div className="made-image">
      {asset && <LargePicture key={asset.sha256} small={picture} path={src} name={slot.label} />}
      {text === '生成中' && (
        <div className="made-image-picture">
          <LoadingOutlined aria-hidden />
        </div>
      )}
      {faults.length > 0 && <p className="made-image-fault">{faults.join('；')}</p>}
      {text === '失败' && error && (
        <p className="made-image-fault">{userErrorText(withoutServiceCode(error))}</p>
      )}
      {change && isRefused(slot) && (
        <div className="controls">
          <ActionButton onClick={change}>改照片和文字</ActionButton>
        </div>
      )}
      {slot.state === 'needs_review' && <p>{sellerText(slot.needs_processing || error)}</p>}
      {/* Only while the seller compares them with the image, or waits for it. */}
      {words.length > 0 && faults.length === 0 && !unsettled && (
        <p className="hint">规划的文字：{words.join(' · ')}</p>
      )}
      {change && plan.state === 'accepted' && editable && !isDrawnHere(slot.production) && (
        <>
          <p className="hint">
            要重做这张，先改它的要求、文字或照片，再点“开始做图”。其余图片沿用，不再付费。
          </p>
          <div className="controls">
            <ActionButton onClick={change}>改照片和文字</ActionButton>
          </div>
        </>
      )}
      {isPart(plan, slot) && !asset && !unsettled && text !== '失败' && (
        <p className="hint">做图时由AI画，没有商品和文字。通过检查后，用来绘制图片。</p>
      )}
      <OpenCall product={product} plan={plan} slot={slot} follow={follow} />
      {change && isPart(plan, slot) && unsettled && (faults.length > 0 || isLost(slot)) && (
        <section>
          <h3>不用AI画</h3>
          <p className="hint">重新选图片时取消它，改用照片或本机绘制的背景。做好的图片沿用，不再付费。</p>
          <div className="controls">
            <ActionButton onClick={change}>重新选图片</ActionButton>
          </div>
        </section>
      )}
      {isDrawnHere(slot.production) ? (
        <DrawnImage plan={plan} slot={slot} change={change} />
      ) : (
        (canBeSentBack(plan, slot) || needsExtraTry(plan, slot)) && (
          <>
            {isPart(plan, slot) && <p className="hint">重做后，用到它的图片会重新绘制，绘制不收费。</p>}
            <Reason key={slot.id} product={product} plan={plan} slot={slot} />
          </>
        )
      )}
      <OutcomeInSight outcome={outcomes[placeOf(slot)]} />
    </div>
  );
}

/** The image has its place before it is there. Until then, the small picture stands for it. */
function LargePicture({ small, path, name }: { small?: string; path: string | null; name: string }) {
  // Starts as false for each new asset, because the parent uses the hash of the asset as the key.
  // Without that key, an image that was made again would count as loaded before it is.
  const [isThere, show] = useState(false);
  // The large picture is in the page from the start, only hidden, since it has to load for
  // `onLoad` to fire. If it never loads, or has no path, the small one stays.
  return (
    <div className="made-image-picture">
      {small && !isThere && <img src={small} alt={name} />}
      {path && <img src={localImageUrl(path)} alt={name} hidden={!isThere} onLoad={() => show(true)} />}
    </div>
  );
}

function Reason({ product, plan, slot }: Pick<Props, 'product' | 'plan' | 'slot'>) {
  const reason = reasonFor(slot, useProduct(product).unsaved);
  // An empty text means that the image can be made again. Otherwise the same text locks the field
  // and explains why, as its placeholder.
  const closed = whyNotAgain(plan, slot);
  const field = useTypedText({
    value: reason,
    // Passes the text on to the unsaved input, from where `reasonFor` reads it back, here and in
    // OneMoreTry.
    send: text => rejectImage(product, slot, text),
    pauseMs: 150,
    sentence: true,
  });
  // The label finds the field by a fixed id, so only one such field may be on the page at a time.
  return (
    <div className="made-image-reason">
      <label htmlFor={REASON}>重做原因</label>
      <Input.TextArea
        id={REASON}
        rows={2}
        maxLength={LONGEST_REASON}
        disabled={closed !== ''}
        placeholder={closed || `${slot.label} 重做原因（不重做则留空）`}
        {...field}
      />
    </div>
  );
}

/** An image without a try left is only made again when the seller agrees to exactly that. */
export function OneMoreTry({ product, plan, slot, follow }: Omit<Props, 'picture' | 'change'>) {
  // Trimmed, so that a reason of nothing but spaces leaves the button disabled.
  const reason = reasonFor(slot, useProduct(product).unsaved).trim();
  const step = useStep(product);
  const { asset, review } = slot;
  const isSimulated = useSimulation();
  // Without a reason the button is locked, whatever step is under way. With one, `duringStep`
  // decides, so a second click can't be treated differently here than in the bar, which uses the
  // same step name.
  const button: ActionButtonProps = {
    icon: <PictureOutlined />,
    ...(reason ? duringStep(step, 'asking') : { disabled: true, disabledReason: '请先写重做原因' }),
    onClick() {
      // The hash says which picture the reason is about. A slot whose image never arrived has
      // none, and sends an empty one.
      const image = { id: slot.id, asset_sha256: asset?.sha256 ?? '', reason };
      // The place is that of the slot, so the outcome belongs to this image and not to the whole
      // suite. `follow` runs only after the order has gone through.
      void tryOnceMore(product, plan, image, placeOf(slot)).then(follow);
    },
    children: '再做一次',
  };
  // Says what the click costs before it is made. A missing or blank price note is filtered out, so
  // no separator is left hanging after "再付费 1 次".
  return (
    <div className="made-image-foot">
      <small>
        {isSimulated
          ? NOTHING_PAID
          : ['再付费 1 次', plan.profile.price_note?.trim()].filter(Boolean).join(' · ')}
      </small>
      {/* The others are finished, so this one is the next step. An image that has passed can also be accepted. */}
      {review?.passed === false ? <ImageStep {...button} /> : <ActionButton {...button} />}
    </div>
  );
}
