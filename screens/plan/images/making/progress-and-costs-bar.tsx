/*
 * Turns the state of an ordered plan into one bar with a text, a hint and the next steps. The
 * states are tested one after the other and the first match returns, so what reaches the end is a
 * plan whose images can be accepted or sent back. The images the seller wants made again are read
 * once from the unsaved input, and both the numbers shown and the run that is started use that
 * same list. Buttons call `follow` when their step is done, so the bar moves on to the new state.
 * The functions below the component word the costs, the rest and the work under way.
 */
import { CheckOutlined, PauseOutlined, PictureOutlined } from '@ant-design/icons';
import {
  costText,
  countUnchecked,
  isDrawnHere,
  isPaidFor,
  NOTHING_PAID,
  paidRequests,
  timesMade,
  timesPaid,
} from '../../../../contract/images/costs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { onlyParts, partsOf, partsText, withParts } from '../../../../contract/images/painted-parts.ts';
import { isFilled } from '../../../../contract/payload.ts';
import { ActionButton, type ActionButtonProps, RunButton } from '../../../kit/actions/index.ts';
import { Duration } from '../../../kit/duration.tsx';
import { useSimulation } from '../../../kit/payer.ts';
import { imageOrder } from '../../image-source.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { acceptanceTexts } from '../drawn/acceptance-texts.ts';
import { picturesOf } from '../numbered-pictures.ts';
import { continueImages } from '../start-images.ts';
import { duringStep, STEPS, useStep } from '../step-under-way.ts';
import { pausePlan } from '../stop-images.ts';
import { ImageStep, SuiteBar } from '../suite-bar.tsx';
import { acceptImages } from './accept-images.ts';
import { rejectedImages } from './images-to-redo.ts';
import type { ImagePlanView } from './status-of-all-images.ts';
import { nextCheck } from './status-of-one-image.ts';

const NO_TEXTS = { disabled: true, disabledReason: '请先填写验收说明' } as const;

interface Props {
  product: OpenProduct;
  plan: ConnectorPlanView;
  view: ImagePlanView;
  /** Shows what it costs to make the images as they are planned now. Missing when they are those that were ordered. */
  toPlanned?(): void;
  /** Shows at once what has become of the images. */
  follow(): Promise<void>;
}

/** How far the ordered images are, what was paid for them, and the next step. */
export function ProductionBar({ product, plan, view, toPlanned, follow }: Props) {
  const { state, total, remaining, slots } = plan;
  const { unsaved, job } = useProduct(product);
  const step = useStep(product);
  const isSimulated = useSimulation();
  // Fixes the plan and the simulation, so that each state only chooses the wording through `how`.
  const paidText = (how?: string) => paidSoFar(plan, isSimulated, how);
  const { completed } = view.counts;
  const rejected = rejectedImages(plan, unsaved);
  // Serves both the redo button and the one that continues after a pause. Continuing therefore
  // also makes the rejected images again.
  const goOn = () => void continueImages(product, plan, rejected).then(follow);
  // Made is not the same as passed. With 8 in total and 3 remaining, 5 are made, while `completed`
  // may be lower because some of them still wait for their check.
  const made = total - remaining;
  const ids = rejected.map(({ id }) => id);
  const next = paidRequests(slots, ids);
  // False when nothing is rejected. React renders nothing for it, and the hint for a manual review
  // uses it as its condition.
  const again = ids.length > 0 && (
    <ImageStep icon={<PictureOutlined />} {...duringStep(step, 'asking')} onClick={goOn}>
      重做 {ids.length} 张
    </ImageStep>
  );
  // Only decides between "继续检查" and "继续做图". A missing part is enough for the latter, even if every
  // ordered image is there.
  const areMade = next.images === 0 && withParts(slots).every(({ asset }) => asset);
  // Parts count as well: an image drawn here can rest on a painted background that was paid for.
  const isPaid = withParts(slots).some(({ production }) => isPaidFor(production));

  if (state === 'working') {
    const isOutdated = job !== null && imageOrder(job)?.state === 'stale';
    // Called as a plain function and not rendered as a component, so React finds a SuiteBar in
    // this place in every state and keeps it. As the call depends on the state, no hooks may be
    // used inside.
    return barAtWork({ product, plan, view, toPlanned, follow }, isOutdated, paidText());
  }
  if (state === 'accepted') return <SuiteBar text={`${total} 张图片已放进商品 · ${paidText('共')}`} />;
  if (state === 'uncertain') {
    // The images whose check has an unknown end are here, and paid.
    const open = withParts(slots).filter(({ asset, state }) => !asset && state === 'submitting').length;
    return (
      <SuiteBar
        text={`${made}/${total} 张已做好 · ${paidText()}${open > 0 ? `，另有 ${open} 次待核对` : ''}`}
        hint={isSimulated ? '核对后可以继续' : '核对后可以继续，做好的图片不会再付费'}
      />
    );
  }
  // The whole set has a check of its own. When all images have passed and the plan is still here,
  // the hint speaks of the set ("整套") instead of the single images ("全部").
  if (state === 'manual_review')
    return (
      <SuiteBar
        text={`${completed}/${total} 张通过检查 · ${paidText()}`}
        hint={
          again
            ? `重做 ${next.images} 张${costText(next.paid, isSimulated)}`
            : `${completed < total ? '全部' : '整套'}通过后才能验收`
        }
      >
        {again}
      </SuiteBar>
    );
  if (state === 'needs_review') {
    const text = plan.v2 ? '资料补齐后才能做图' : `还差 ${remaining} 张，处理好后再开始做图`;
    return <SuiteBar text={text} hint={paidText()} isMissing />;
  }

  // While a step is under way, its text takes the place of the usual hint in the states below.
  const now = step && STEPS[step];
  const anew = toPlanned && (
    <ActionButton icon={null} {...duringStep(step)} onClick={toPlanned}>
      按新规划做
    </ActionButton>
  );
  if (state === 'paused')
    return (
      <SuiteBar
        text={`已暂停 · ${made}/${total} 张已完成 · ${paidText()}`}
        hint={now ?? textOfRest(slots, ids, isSimulated)}
      >
        {anew}
        <ImageStep icon={<PictureOutlined />} {...duringStep(step, 'asking')} onClick={goOn}>
          {areMade ? '继续检查' : '继续做图'}
        </ImageStep>
      </SuiteBar>
    );

  // A plan with `v2` needs no texts from the seller. It passes undefined on to `acceptImages`, and
  // its button isn't held back by empty fields.
  const texts = plan.v2 ? undefined : acceptanceTexts(plan, unsaved);
  // The order of the spreads matters: missing texts come last, and so replace the state and the
  // reason that `duringStep` has given.
  const accept: ActionButtonProps = {
    ...duringStep(step, 'accepting'),
    icon: <CheckOutlined />,
    ...(texts && !Object.values(texts).every(isFilled) && NO_TEXTS),
    onClick: () => void acceptImages(product, plan, texts).then(follow),
    children: '验收图片',
  };
  // Nothing is rejected, so accepting is the main step. The redo button stays disabled in this
  // branch and only tells where a reason is written. The first valid reason leads to the branch
  // below.
  if (ids.length === 0)
    return (
      <SuiteBar
        text={`${total} 张图片都通过了检查 · ${paidText('共')}`}
        hint={
          now ??
          (texts
            ? '验收后放进商品，图片下面的说明一起保存'
            : '验收后放进商品。点开图片可以看大图、写重做原因')
        }
      >
        {anew}
        {isPaid && (
          <ActionButton
            icon={null}
            disabled
            disabledReason={`请先点开${slots.some(({ production }) => isPaidFor(production)) ? '图片' : '图片下面的小图'}，写重做原因`}
          >
            重做图片
          </ActionButton>
        )}
        <ImageStep {...accept} />
      </SuiteBar>
    );
  // With rejected images the roles change: making them again is the main step, and accepting
  // becomes the plain button beside it.
  return (
    <SuiteBar
      text={`重做 ${next.images} 张${costText(next.paid, isSimulated)}`}
      hint={now ?? `重做后再检查${plan.v2 ? '整套图片' : ''}；直接验收就不重做`}
    >
      {again}
      <ActionButton {...accept} />
    </SuiteBar>
  );
}

/** What the next run does with images that have stopped. */
function textOfRest(slots: ConnectorSlotView[], rejected: string[], isSimulated: boolean): string {
  // The cases go from what costs most to what costs nothing: new requests, then answers that are
  // paid but not yet collected, then drawing, then checks alone. Each is only reached when the
  // ones before it don't apply.
  const { images, paid } = paidRequests(slots, rejected);
  const painted = onlyParts(slots, part => timesMade(part, rejected)[0] > 0);
  if (images > 0) {
    // True when the parts to be painted make up all requests. With 2 requests and 2 such parts,
    // the text names the parts. With 3 requests and 2 parts, a whole image is among them, and it
    // says "还要制作 3 张".
    const areParts = painted.flatMap(partsOf).length === images;
    const unchecked = countUnchecked(slots, rejected);
    // They can cost much more than the few that are missing.
    const others =
      unchecked > 0 ? `，做好的 ${unchecked} ${areParts ? '个' : '张'}还没检查完，也可能重做` : '';
    const rest = areParts ? `还要画 ${partsText(painted)}` : `还要制作 ${images} 张`;
    return `${rest}${others}${costText(paid, isSimulated)}`;
  }
  // No request is left from here on, but an image or part may still lack its file.
  const missing = withParts(slots).filter(({ asset }) => !asset);
  if (missing.some(({ state }) => state === 'received'))
    return isSimulated
      ? `有图片还没有收到，继续后收取 · ${NOTHING_PAID}`
      : '有图片已经付费，还没有收到。继续后收取，不再付费';
  const { length: drawn } = missing.filter(({ production }) => isDrawnHere(production));
  if (drawn > 0) return `还要绘制 ${drawn} 张`;
  // What is still missing here is neither waiting to be collected nor drawn on this computer, so
  // the text doesn't promise that it will arrive.
  return missing.length > 0
    ? `继续后检查做好的图片。另有 ${missing.length} 张没有收到能用的图片`
    : '图片都做好了，继续后检查图片';
}

/** Images that are drawn here cost nothing, however many they are. */
function paidSoFar({ slots, paid_images }: ConnectorPlanView, isSimulated: boolean, how?: string): string {
  // One paid image or part is enough to show the count. Only a suite drawn entirely here is called
  // free.
  return withParts(slots).some(({ production }) => isPaidFor(production))
    ? timesPaid(paid_images, isSimulated, how)
    : '本机绘制，不收费';
}

/** What is painted for an image now, or checked. Undefined while a whole image is at work. */
function partAtWork({ slots }: ConnectorPlanView): string | undefined {
  // Leaves only the parts. The comparison is by identity, so `picturesOf` has to hand out the very
  // objects from `slots`.
  const parts = picturesOf(slots).filter(({ picture }) => !slots.includes(picture));
  const painted = parts.find(({ picture }) => !picture.asset && picture.state === 'submitting');
  const next = nextCheck(slots);
  const checked = parts.find(({ picture }) => picture === next);
  // Painting goes before checking. With neither, the empty object leaves `picture` undefined, and
  // the bar falls back to its texts about whole images.
  const { picture, number } = painted ?? checked ?? {};
  return picture && `正在${painted ? '画' : '检查'}第 ${number} 张的${picture.label}`;
}

/** The same bar, so that a screen reader follows it to the end. */
function barAtWork({ product, plan, view, toPlanned, follow }: Props, isOutdated: boolean, paid: string) {
  const { total, remaining, slots, approved_at, pause_requested: isPausing } = plan;
  const { completed } = view.counts;
  const made = total - remaining;
  // All were there already. Without a word about it, the seller would wonder what is paid for again.
  const isAgain = slots.every(({ asset, quality_retries }) => asset || quality_retries > 0);
  // Those that were found wrong are still there until their turn comes.
  const wrong = slots.every(({ review }) => review) ? paidRequests(slots).images : 0;
  // Images still to be made come first. Only when there are none does the number of wrong ones
  // count, and that is zero until every image has a review.
  const left = remaining || wrong;
  const part = partAtWork(plan);
  // With 8 in total and 3 remaining, this is "正在生成第 6/8 张". With none left and 4 completed, it is
  // "正在检查第 5/8 张". Once all 8 are completed, the check of the whole set is what remains.
  const step =
    part ??
    (left > 0
      ? isAgain
        ? `正在重做图片，还剩 ${left} 张`
        : `正在生成第 ${made + 1}/${total} 张`
      : completed < total
        ? `正在检查第 ${completed + 1}/${total} 张`
        : '正在检查整套图片');
  // A pause doesn't break off the current work, so the text names what is finished first. It also
  // explains the disabled pause button.
  const pausing = left > 0 ? '这张做完后暂停' : '这次检查完后暂停';
  // After a pause is requested, the running time and the costs disappear, and the button can't be
  // pressed twice. The hint about changed product data goes before the one about a changed plan,
  // because that run stops by itself.
  return (
    <SuiteBar
      progress={made / total}
      text={isPausing ? pausing : step}
      running={
        !isPausing && (
          <>
            {' '}
            · 已用 <Duration since={Date.parse(approved_at ?? '')} /> · {paid}
          </>
        )
      }
      hint={
        isOutdated
          ? '商品资料有改动，这一步做完后会停下来'
          : toPlanned
            ? '图片规划有改动，这次还按原来的做。要改，请先暂停'
            : '可以去其他页面，不会中断'
      }
    >
      <RunButton
        icon={<PauseOutlined />}
        disabled={isPausing}
        disabledReason={pausing}
        run={() => pausePlan(product, plan.id).then(follow)}
      >
        暂停
      </RunButton>
      {/* It keeps its place from the start: who presses 暂停 as the last image is finished must not accept them all unseen. */}
      <ActionButton icon={<CheckOutlined />} disabled disabledReason="图片都通过检查后才能验收">
        验收图片
      </ActionButton>
    </SuiteBar>
  );
}
