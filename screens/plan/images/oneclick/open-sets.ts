import { useEffect, useSyncExternalStore } from 'react';
import { ask } from '../../../kit/actions/index.ts';
import { type Guarded, guardWindow } from '../../../kit/keep-window-open.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { createOpenSet, type OpenSet } from './open-set.ts';
import type { SetState } from './set-state.ts';
import { hasTypedTexts } from './standing.ts';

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
export function openSet(product: OpenProduct): OpenSet {
  const set = opened.get(product.id) ?? createOpenSet(product, ask);
  if (opened.size === 0) guardWindow(typedTexts);
  opened.set(product.id, set);
  return set;
}

export function useSet(set: OpenSet): SetState {
  return useSyncExternalStore(set.subscribe, set.state);
}

/** The same for the page of the product: it follows the set while something is made. */
export function useFollowedSet(product: OpenProduct): SetState {
  const set = openSet(product);
  useEffect(() => set.follow(), [set]);
  return useSet(set);
}
