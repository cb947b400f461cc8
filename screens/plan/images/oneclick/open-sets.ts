import { useEffect, useSyncExternalStore } from 'react';
import { ask } from '../../../kit/actions/index.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { createOpenSet, type OpenSet, type SetState } from './open-set.ts';

/** By the ids of their products. They have what the seller has typed, so they stay as long as the window. */
const opened = new Map<string, OpenSet>();

/** The one-click images of a product. Everybody who shows them gets the same object, so work goes on without its page. */
export function openSet(product: OpenProduct): OpenSet {
  const set = opened.get(product.id) ?? createOpenSet(product, ask);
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
