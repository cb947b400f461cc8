/*
 * Works out which decision on a set is due and returns its bar, or nothing. The checks run in a
 * fixed order: a working or unfitting set, then texts, an unplanned set, a finished sample, and
 * last the choice of images. The button props and the price are prepared once and shared by the
 * branches. Clicks go to the open set, and `doing` in the state closes the other buttons until the
 * action is over.
 */
import { CheckOutlined, PictureOutlined } from '@ant-design/icons';
import type { OneclickSet } from '../../../../contract/oneclick-set.ts';
import { ActionButton, type ActionButtonProps } from '../../../kit/actions/index.ts';
import { ImageStep, SuiteBar } from '../suite-bar.tsx';
import type { OpenSet } from './open-set.ts';
import type { Doing, SetState } from './set-state.ts';
import {
  awaitsSample,
  fitsProduct,
  isFinished,
  isOpen,
  isUnmade,
  isWanted,
  moneyLeft,
  standingOf,
  yuanText,
} from './standing.ts';

interface Props {
  own: OpenSet;
  state: SetState;
  set: OneclickSet;
}

/** The decisions that cost money or change the product. They are always in sight. */
export function Foot({ own, state, set }: Props) {
  const { doing, copy } = state;
  const standing = standingOf(state);
  if (set.working || !fitsProduct(set)) return null;
  /** Busy during its own click, and closed during others. */
  const during = (own: Doing): ActionButtonProps =>
    doing === own ? { loading: true } : { disabled: doing !== undefined, disabledReason: '正在处理，请稍候' };

  const { length: unmade } = set.slots.filter(isUnmade);
  const price = priceOf(set, unmade);
  if (standing === 'texts') {
    // A title in `copy` takes precedence even when the seller has emptied it, since ?? falls back
    // only when there is no entry. Trimming makes a title of spaces count as missing too.
    const untitled = set.slots.find(({ id, title }) => !(copy[id]?.title ?? title).trim());
    const isSample = set.sample_requested && !set.sample_done;
    return (
      <SuiteBar
        hint="出图后不能再改文字"
        text={isSample ? `先做 1 张小样 · ${priceOf(set, 1)}` : `${unmade} 张图片 · ${price}`}
      >
        <ImageStep
          icon={<CheckOutlined />}
          {...during('starting')}
          {...(untitled && { disabled: true, disabledReason: `第 ${untitled.order} 张还没有标题` })}
          onClick={() => void own.confirmCopy()}
        >
          确认，开始出图
        </ImageStep>
      </SuiteBar>
    );
  }
  // One set of props for each button that continues, so they share the busy state 'starting' with
  // the button that confirms the texts.
  const goOn = { icon: <PictureOutlined />, ...during('starting'), onClick: () => void own.goOn() };
  // With an error this gives false, which React renders as nothing.
  if (standing === 'unplanned')
    return (
      !set.error && (
        <SuiteBar text="" hint="接着写图片文案">
          <ImageStep {...goOn}>继续</ImageStep>
        </SuiteBar>
      )
    );
  if (standing !== 'images') return null;
  // Comes before the general bar for images, so the sample is judged before the rest is paid for
  // and before anything can be accepted here.
  if (awaitsSample(set))
    return (
      <SuiteBar text={`其余 ${unmade} 张 · ${price}`} hint="小样做好了，请核对商品大小。不对就先改商品资料">
        <ImageStep {...goOn}>继续整套</ImageStep>
      </SuiteBar>
    );

  const { length: wanted } = set.slots.filter(slot => isWanted(slot, state));
  const { length: finished } = set.slots.filter(isFinished);
  // The notice has a button that does the same.
  const canGoOn = set.slots.some(isOpen) && !set.error;
  if (finished === 0 && !canGoOn) return null;
  // Money left that exactly equals the price of a redo is enough, but an open recovery check rules
  // it out whatever is left.
  const canRedo = !set.recovery_check && moneyLeft(set) >= set.redo_cny;
  const AcceptButton = canGoOn ? ActionButton : ImageStep;
  // The hint is the first of three that applies. With 10 slots, 7 finished and nothing to
  // continue, it says that 3 images won't go into the product; the price of a redo appears only
  // when all 10 are finished.
  return (
    <SuiteBar
      text={finished > 0 ? `已选 ${wanted} 张` : ''}
      hint={
        (canGoOn && (unmade > 0 ? `还有 ${unmade} 张没有制作 · ${price}` : '还有图片没有检查')) ||
        (finished < set.slots.length && `没有制作的 ${set.slots.length - finished} 张不会放进商品`) ||
        (canRedo ? `重做一张约 ${yuanText(set.redo_cny)} · 1 分钟，没通过检查会再修，最多 2 次` : '')
      }
    >
      {finished > 0 && (
        <AcceptButton
          icon={<CheckOutlined />}
          {...during('accepting')}
          {...(wanted === 0 && { disabled: true, disabledReason: '请先选要放进商品的图片' })}
          onClick={() => void own.accept()}
        >
          确认并放进商品
        </AcceptButton>
      )}
      {canGoOn && <ImageStep {...goOn}>继续</ImageStep>}
    </SuiteBar>
  );
}

/** About what it costs to make so many images, and how long it takes. */
function priceOf({ redo_cny, estimate_minutes, slots }: OneclickSet, images: number): string {
  // Scales the estimate for the whole set to this many images: 20 minutes for 10 slots makes 6
  // minutes for 3. The lower bound keeps a short job from showing 0.
  const minutes = Math.max(1, Math.round((estimate_minutes * images) / slots.length));
  return `预计约 ${yuanText(redo_cny * images)} · ${minutes} 分钟`;
}
