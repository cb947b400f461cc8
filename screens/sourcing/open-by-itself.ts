import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { followOpenTexts, isTyping } from '../kit/unsaved-texts.ts';
import type { OpenOffer } from './open-offer.ts';

/** How soon it is noticed that a dialog has closed. */
const LOOK_MS = 500;

/** What the seller has opened, and would lose sight of. */
const OPENED = [
  '.ant-modal-wrap:not([style*="display: none"])',
  '.ant-select-dropdown:not(.ant-select-dropdown-hidden)',
].join();

/**
 * Which offer opens when. The one that waits for the seller's decision opens by itself, once, as soon as nothing else is
 * open and no field is being typed in.
 */
export function useOpenings(offer: OpenOffer, awaited: string) {
  const isFree = useSyncExternalStore(followSeller, isNothingElseOpen);
  const isOfferOpen = useSyncExternalStore(offer.subscribe, () => offer.state().preview !== null);
  /** The seller has chosen an offer, and it is being read. */
  const [isChosen, setIsChosen] = useState(false);
  const [shown, setShown] = useState('');
  const failure = useSyncExternalStore(offer.subscribe, () => offer.state().failure);

  const openAwaited = useCallback(async () => {
    if (await offer.showNew(awaited)) setShown(awaited);
  }, [offer, awaited]);
  const isDue = isFree && !isOfferOpen && !isChosen && awaited !== '' && awaited !== shown;
  useEffect(() => {
    if (isDue) void openAwaited();
  }, [isDue, openAwaited]);

  async function openRecord(id: string): Promise<void> {
    setIsChosen(true);
    await offer.showRecord(id);
    setIsChosen(false);
    const { preview, failure } = offer.state();
    if (!preview && failure) throw new Error(failure);
  }

  return {
    openRecord,
    openAwaited,
    /** Why the offer that waits isn't open. */
    failure: awaited && !isOfferOpen && failure,
  };
}

export type Openings = ReturnType<typeof useOpenings>;

function isNothingElseOpen(): boolean {
  return !isTyping() && !document.querySelector(OPENED);
}

function followSeller(changed: () => void): () => void {
  const stop = followOpenTexts(changed);
  const timer = setInterval(changed, LOOK_MS);
  return () => {
    stop();
    clearInterval(timer);
  };
}
