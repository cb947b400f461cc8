import { useSyncExternalStore } from 'react';
import type { ConnectorSlotView } from '../../../contract/images/making.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import type { ActionButtonProps } from '../../kit/actions/index.ts';
import { followedState } from '../../kit/followed-state.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { failureOutcome } from '../open-product/outcomes.ts';
import { SUITE_PLACE } from './edit-planned-images.ts';

/** What happens between a click on a product's images and what comes of it, as the seller reads it. */
export const STEPS = {
  ordering: '正在准备，请稍候',
  asking: '请在弹出的窗口里确认费用',
  accepting: '正在核对图片，放进商品',
  settling: '请在弹出的窗口里确认',
  labelling: '正在处理标识，请稍候',
  filing: '请在弹出的窗口里选择文件',
} as const;
export type Step = keyof typeof STEPS;

/** When no answer comes, these can simply be done again: nothing is paid or delivered twice. */
const INTERRUPTED: Partial<Record<Step, string>> = {
  ordering: '准备做图时中断了，还没有付费。请再点一次，会接着做。',
  accepting: '图片可能还没有放进商品，都保留着。请再点一次“验收图片”，不会重复放入。',
};

/** Where the drawer of an image shows how a click in it has ended. */
export function placeOf({ id }: Pick<ConnectorSlotView, 'id'>): string {
  return `images.made:${id}`;
}

/** By the product's id. A question stays open when the seller looks at another page. */
const steps = followedState<Record<string, Step | undefined>>({});

/** The step that is under way with the images of a product. */
export function useStep({ id }: OpenProduct): Step | undefined {
  return useSyncExternalStore(steps.subscribe, () => steps.state()[id]);
}

/** How a button looks during a step: busy during its own, and closed during others. */
export function duringStep(
  step: Step | undefined,
  own?: Step,
): Pick<ActionButtonProps, 'loading' | 'disabled' | 'disabledReason'> {
  if (!step) return {};
  return step === own ? { loading: true } : { disabled: true, disabledReason: STEPS[step] };
}

/**
 * Takes a step with the images of a product, unless another one is under way. Nothing here throws: the page tells at `place`
 * why it has failed. `take` gets a function that names the next part of the step.
 */
export async function takeStep(
  { id, state, tell }: OpenProduct,
  first: Step,
  take: (goOn: (next: Step) => void) => Promise<void>,
  place = SUITE_PLACE,
): Promise<void> {
  if (steps.state()[id]) return;
  const show = (step: Step | undefined) => steps.change({ [id]: step });
  show(first);
  tell(place, null);
  try {
    await take(show);
  } catch (failure) {
    tell(place, failureOutcome(failure, first === 'accepting' ? '验收图片' : undefined));
  } finally {
    const { text = '' } = state().outcomes[place] ?? {};
    const advice = INTERRUPTED[steps.state()[id] ?? first];
    if (advice && leavesDoubt(text)) tell(place, { kind: 'warning', text: advice });
    show(undefined);
  }
}
