/*
 * Chooses the bar with the next decision on a set and words its price. Foot closes the bar while
 * the set is working or doesn't fit the product, then follows standingOf to the bar for texts, for
 * a sample or for images. Their buttons call confirmCopy, goOn or accept on the open set, and
 * `doing` in the state keeps a second action from starting meanwhile. Counts of slots feed both
 * the texts and priceOf.
 */
import { CheckOutlined, PictureOutlined } from '@ant-design/icons';
import { NOTHING_PAID } from '../../../../contract/images/costs.ts';
import { acceptedImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import { ActionButton, type ActionButtonProps } from '../../../kit/actions/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import type { PlannedJob } from '../../open-product/index.ts';
import { ImageStep, SuiteBar } from '../suite-bar.tsx';
import type { SetProps } from './open-sets.ts';
import {
  awaitsSample,
  fitsProduct,
  isFinished,
  isUnfinished,
  isUnmade,
  isWanted,
  standingOf,
  textsOn,
} from './set-phases.ts';
import type { Doing, SetState } from './set-state.ts';
import { canRedo, yuanText } from './spending-limits.ts';

/** The decisions that cost money or change the product. They are always in sight. */
export function Foot(props: SetProps) {
  const { state, set } = props;
  if (set.working || !fitsProduct(set)) return null;
  const standing = standingOf(state);
  if (standing === 'texts') return <OfTexts {...props} />;
  if (standing === 'images') return awaitsSample(set) ? <OfSample {...props} /> : <OfImages {...props} />;
  // The notice has a button that does the same.
  if (standing !== 'unplanned' || set.error) return null;
  return (
    <SuiteBar text="" hint="接着写图片文案">
      <GoOnStep {...props}>继续</GoOnStep>
    </SuiteBar>
  );
}

function OfTexts({ own, state, set }: SetProps) {
  const isSimulated = useSimulation();
  // A title made only of spaces counts as missing. The first such slot blocks the button and gives
  // its order to the reason, which is spread after during() and so replaces the reason given
  // there.
  const untitled = set.slots.find(slot => !textsOn(slot, state).title.trim());
  // While the sample is still to be made, the price is for 1 image, whatever the number of unmade
  // slots.
  const isSample = set.sample_requested && !set.sample_done;
  const { length: unmade } = set.slots.filter(isUnmade);
  return (
    <SuiteBar
      hint="出图后不能再改文字"
      text={
        isSample
          ? `先做 1 张小样 · ${priceOf(set, 1, isSimulated)}`
          : `${unmade} 张图片 · ${priceOf(set, unmade, isSimulated)}`
      }
    >
      <ImageStep
        icon={<CheckOutlined />}
        {...during('starting', state)}
        {...(untitled && { disabled: true, disabledReason: `第 ${untitled.order} 张还没有标题` })}
        onClick={() => void own.confirmCopy()}
      >
        确认，开始出图
      </ImageStep>
    </SuiteBar>
  );
}

function OfSample(props: SetProps) {
  const isSimulated = useSimulation();
  const { set } = props;
  const { length: unmade } = set.slots.filter(isUnmade);
  return (
    <SuiteBar
      text={`其余 ${unmade} 张 · ${priceOf(set, unmade, isSimulated)}`}
      hint="小样做好了，请核对商品大小。不对就先改商品资料"
    >
      <GoOnStep {...props}>继续整套</GoOnStep>
    </SuiteBar>
  );
}

function OfImages(props: SetProps) {
  const { own, state, set, editor } = props;
  // Hooks have to run on each render, so this stays above the early return.
  const isSimulated = useSimulation();
  const { length: finished } = set.slots.filter(isFinished);
  const { length: wanted } = set.slots.filter(slot => isWanted(slot, state));
  // The notice has a button that does the same.
  const canGoOn = set.slots.some(isUnfinished) && !set.error;
  // With nothing finished to accept and nothing to continue, a bar would have no button.
  if (finished === 0 && !canGoOn) return null;
  const others = countOthers(editor.job);
  const place = others > 0 ? `，放在原有 ${others} 张主图前面` : '';
  // Accepting gets the ImageStep only when there is no button to continue beside it, so the bar
  // holds a single one.
  const AcceptButton = canGoOn ? ActionButton : ImageStep;
  return (
    <SuiteBar
      text={finished > 0 ? `已选 ${wanted} 张${place}` : ''}
      hint={hintFor(set, canGoOn, isSimulated)}
    >
      {finished > 0 && (
        <AcceptButton
          icon={<CheckOutlined />}
          {...during('accepting', state)}
          {...(wanted === 0 && { disabled: true, disabledReason: '请先选要放进商品的图片' })}
          onClick={() => void own.accept()}
        >
          确认并放进商品
        </AcceptButton>
      )}
      {canGoOn && <GoOnStep {...props}>继续</GoOnStep>}
    </SuiteBar>
  );
}

/** The main images that stay in the listing. Photos and earlier sets make room for this one. */
function countOthers(job: PlannedJob): number {
  const { listed_photos = [] } = job.preparation;
  // Matching is by digest, so it doesn't depend on ids or on the order of the lists.
  const replaced = new Set(
    [...listed_photos, ...acceptedImages(job.preparation, job)].map(({ sha256 }) => sha256),
  );
  // With 5 main assets, 2 of which have a digest in the set, the result is 3. Assets of other
  // categories don't count.
  return job.assets.filter(({ category, sha256 }) => category === 'main' && !replaced.has(sha256 ?? ''))
    .length;
}

function hintFor(set: OneclickSet, canGoOn: boolean, isSimulated: boolean): string {
  const { slots, redo_cny } = set;
  const { length: unmade } = slots.filter(isUnmade);
  // Work that can go on comes first, then images that will be left out, and the price of a redo
  // only when each slot is finished.
  if (canGoOn)
    return unmade > 0
      ? `还有 ${unmade} 张没有制作 · ${priceOf(set, unmade, isSimulated)}`
      : '还有图片没有检查';
  const { length: absent } = slots.filter(slot => !isFinished(slot));
  if (absent > 0) return `没有制作的 ${absent} 张不会放进商品`;
  return canRedo(set)
    ? `重做一张${isSimulated ? '不收费' : `约 ${yuanText(redo_cny)}`} · 1 分钟，没通过检查会再修，最多 2 次`
    : '';
}

function GoOnStep({ own, state, children }: SetProps & { children: string }) {
  return (
    <ImageStep icon={<PictureOutlined />} {...during('starting', state)} onClick={() => void own.goOn()}>
      {children}
    </ImageStep>
  );
}

/** Busy during its own click, and closed during others. */
function during(own: Doing, { doing }: SetState): ActionButtonProps {
  // With nothing under way, `doing` is undefined and the button is open. The reason is passed even
  // then, so callers may override both props together.
  return doing === own
    ? { loading: true }
    : { disabled: doing !== undefined, disabledReason: '正在处理，请稍候' };
}

/** About what it costs to make so many images, and how long it takes. */
function priceOf(
  { redo_cny, estimate_minutes, slots }: OneclickSet,
  images: number,
  isSimulated: boolean,
): string {
  // The estimate is for the whole set and is shared out evenly. At 15 minutes for 10 slots, 1
  // image gives 1.5, rounded to 2. At 4 minutes it gives 0.4, which rounds to 0 and is raised to
  // 1.
  const minutes = Math.max(1, Math.round((estimate_minutes * images) / slots.length));
  // A simulation replaces only the price; the minutes are still shown.
  const price = isSimulated ? NOTHING_PAID : `预计约 ${yuanText(redo_cny * images)}`;
  return `${price} · ${minutes} 分钟`;
}
