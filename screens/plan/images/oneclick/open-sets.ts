import { useEffect, useSyncExternalStore } from 'react';
import type { OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import { ask } from '../../../kit/actions/index.ts';
import { type Guarded, guardWindow } from '../../../kit/keep-window-open.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { openProduct } from '../../open-product/open-products.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { closedReason } from '../../sections/closed-reason.ts';
import { readImageChannels } from '../../usable-channels.ts';
import { createOpenSet, type OpenSet } from './open-set.ts';
import { hasTypedTexts, openStep } from './set-phases.ts';
import type { SetState } from './set-state.ts';

/** What each part of the section gets. */
export interface SetProps {
  own: OpenSet;
  state: SetState;
  set: OneclickSet;
  editor: Editor;
}

/** By the ids of their products. They have what the seller has typed, so they stay as long as the window. */
const opened = new Map<string, OpenSet>();

/** Only the window takes what the seller has typed with it. */
const typedTexts: Guarded = {
  hasUnsavedEdits: () => [...opened.values()].some(({ state }) => hasTypedTexts(state())),
  mayLeave: () => ask(LEAVE_TEXTS),
  end() {},
};

const LEAVE_TEXTS = {
  title: '图片上的文字还没有确认',
  content: '你改过图片上的文字，还没有开始出图。\n现在离开，会恢复成原来的文字。',
  okText: '直接离开',
  cancelText: '留在这里',
  danger: true,
};

/** The one-click images of a product. Everybody who shows them gets the same object, so work goes on without its page. */
export function openSet({ id }: OpenProduct): OpenSet {
  const set = opened.get(id) ?? createOpenSet(id, () => openProduct(id), ask);
  if (opened.size === 0) guardWindow(typedTexts);
  opened.set(id, set);
  return set;
}

/** The seller has changed a channel. It can pay for the set as well as for the planned images. */
export function readPayers(set: OpenSet): void {
  void Promise.all([set.read(), readImageChannels()]);
}

export function useSet(set: OpenSet): SetState {
  return useSyncExternalStore(set.subscribe, set.state);
}

/** For whoever needs a single word of it: the seller types in the set, and nothing else is drawn again with each key. */
export function useOfSet<Word extends string | boolean | undefined>(
  product: OpenProduct,
  word: (state: SetState) => Word,
): Word {
  const { subscribe, state } = openSet(product);
  return useSyncExternalStore(subscribe, () => word(state()));
}

/** What waits for the seller there. Nobody can use these images any more once the product is being published. */
export function useOpenStep({ product, state }: Editor): string | undefined {
  const step = useOfSet(product, openStep);
  return closedReason(state) ? undefined : step;
}

/** For the page of the product: it follows the set while something is made, whichever section is open. */
export function useFollowedSet(product: OpenProduct): void {
  const { follow } = openSet(product);
  useEffect(() => follow(), [follow]);
}
