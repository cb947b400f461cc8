import { useEffect, useRef } from 'react';
import type { PageKey } from '../../contract/pages.ts';
import type { Navigate } from '../kit/navigate.ts';

const OFFERS: PageKey = 'sourcing-1688';

/**
 * The program comes to the front when an offer was collected. Its own page then shows it; on any other one, the seller learns
 * here why.
 */
export function useCollectedOffers(page: PageKey, navigate: Navigate) {
  const close = useRef<() => void>(undefined);
  useEffect(() => {
    if (page === OFFERS) {
      close.current?.();
      return;
    }
    return window.listingApp.onEvent(async ({ type }) => {
      if (type !== 'sourcing1688.preview') return;
      const { showCollectedOffer } = await import('./collected-offer.tsx');
      close.current = showCollectedOffer(() => void navigate(OFFERS));
    });
  }, [page, navigate]);
}
