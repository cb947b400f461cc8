import { useEffect, useSyncExternalStore } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { type Guarded, guardWindow } from '../../kit/keep-window-open.ts';
import { type LeaveGuardSlot, useLeaveGuard } from '../../kit/navigate.ts';
import { createOpenProduct, type OpenProduct, type ProductState } from './index.ts';

/** How many products are kept, beside those with work or edits. */
const MOST_KEPT = 6;

/** In the order in which they were last asked for. */
const opened = new Map<string, OpenProduct>();

/**
 * The product with this id. Everybody who shows it gets the same object, so a model's work and unsaved texts outlast the
 * page that began them.
 */
export function openProduct(id: string): OpenProduct {
  const product = opened.get(id) ?? createOpenProduct(id, ask);
  opened.delete(id);
  opened.set(id, product);
  for (const [other, { state }] of opened) {
    if (opened.size <= MOST_KEPT) break;
    const { work, saving, saveFailure, unsaved } = state();
    if (other !== id && !work && !saving && !saveFailure && Object.keys(unsaved).length === 0)
      opened.delete(other);
  }
  return product;
}

/**
 * The unsaved content of all products. It outlasts the step to another product, such as a new one, but not the pages of the
 * plans and not the window.
 */
export const openedProducts: Guarded = {
  hasUnsavedEdits: () => [...opened.values()].some(product => product.hasUnsavedEdits()),
  async mayLeave() {
    for (const product of [...opened.values()]) if (!(await product.mayLeave())) return false;
    return true;
  },
  end() {
    for (const product of opened.values()) product.end();
  },
};

/** For a page on which products are changed: neither it nor the window is left before their edits are saved. */
export function useProductsGuard(leaveGuard: LeaveGuardSlot): void {
  useEffect(() => guardWindow(openedProducts), []);
  useLeaveGuard(leaveGuard, openedProducts.mayLeave);
}

/** What the page shows of a product. It is drawn again at every change. */
export function useProduct(product: OpenProduct): ProductState {
  return useSyncExternalStore(product.subscribe, product.state);
}
