/*
 * Joins the polled list, the polled status of the collection and the offer open in the dialog.
 * They keep each other current through callbacks: what the open offer reports clears the trouble
 * and has both others read again, while changed records have the list read and the open offer
 * follow. The cards and the dialog get these objects as props, and the list and the dialog share
 * one way to open a plan.
 */
import { useRef, useState } from 'react';
import type { PlanPage } from '../../contract/pages.ts';
import type { Navigate } from '../kit/navigate.ts';
import { SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { CollectionCard, CollectionNotices } from './collection-card.tsx';
import { HistoryCard, isEmpty } from './history-card.tsx';
import { OfferDialog } from './offer/index.tsx';
import { useOpenings } from './open-by-itself.ts';
import { OpenMarketButton } from './open-market-button.tsx';
import { createOpenOffer } from './open-offer.ts';
import { useCollection } from './use-collection.ts';
import { useHistory } from './use-history.ts';
import './sourcing.css';

interface Props {
  navigate: Navigate;
  /** Finds out where the seller goes on with a plan. */
  readFirstPage(plan_id: string): Promise<PlanPage>;
}

/** Offers of 1688 are collected, decided on one by one, and followed until they are product plans. */
export function Sourcing1688Page({ navigate, readFirstPage }: Props) {
  // React sets this to null when the page is taken away, which is how openPlan notices it.
  const page = useRef<HTMLDivElement>(null);
  const history = useHistory();
  // Created once and kept. Its callback uses collection, which is declared further down, so it
  // mustn't be called before this render has got there.
  const [offer] = useState(() =>
    createOpenOffer(() => {
      // Why nothing else could be collected may have been this offer.
      collection.setTrouble('');
      void collection.read();
      void history.read();
    }),
  );
  const collection = useCollection(() => {
    void history.read();
    void offer.follow();
  });
  const { awaiting_record_id = '', batch_remaining = 0 } = collection.status ?? {};
  const openings = useOpenings(offer, awaiting_record_id);

  async function openPlan(plan_id: string): Promise<void> {
    const first = await readFirstPage(plan_id);
    // The seller may have gone elsewhere meanwhile.
    if (!page.current) return;
    // Stored before the navigation, so that the page being opened can already find the chosen
    // plan.
    writeStored(SELECTED_PLAN, plan_id);
    await navigate(first);
  }

  return (
    <div ref={page} className="page">
      <CollectionCard
        collection={collection}
        hasMarketButton={history.content ? !isEmpty(history.content) : Boolean(history.failure)}
      />
      <HistoryCard
        history={history}
        marketButton={
          <OpenMarketButton collection={collection} type="primary" uiRole="primary" size="large" />
        }
        openRecord={openings.openRecord}
        openPlan={openPlan}
        changed={history.read}
      />
      <CollectionNotices collection={collection} openings={openings} />
      <OfferDialog offer={offer} remaining={batch_remaining} openPlan={openPlan} />
    </div>
  );
}
