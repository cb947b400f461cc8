/*
 * Keeps the status of the collection current in two ways: by polling and by events of the host,
 * whose partial news is laid over the last status. The trouble is a state of its own, so a poll
 * doesn't clear it.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { SourcingStatus } from '../../contract/sourcing/offers.ts';
import type { SourcingEvent } from '../../contract/sourcing/records.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { usePolled } from '../kit/polling.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { REFRESH_MS } from './use-history.ts';

/** How the collection of offers goes, and what has failed in it. */
export function useCollection(recordsChanged: () => unknown) {
  const { content: status, ...polled } = usePolled(REFRESH_MS, () =>
    invokeInBackground('sourcing1688.status', {}, READ_LIMIT),
  );
  const [trouble, setTrouble] = useState('');

  // Before the first status there is nothing to lay the news over, so the whole status is read
  // instead.
  function take(news: Partial<SourcingStatus>): void {
    if (status) polled.show({ content: { ...status, ...news } });
    else void polled.read();
  }

  // The subscription is made once, on mounting. As an effect event, this still sees the newest
  // status and recordsChanged.
  const hear = useEffectEvent((event: SourcingEvent) => {
    if (event.type === 'sourcing1688.preview') take({ awaiting_record_id: event.preview.record_id });
    if (event.type === 'sourcing1688.records_changed') recordsChanged();
    if (event.type === 'sourcing1688.status') {
      const { type: _, needs_review: __, message, ...news } = event;
      if (message) setTrouble(userErrorText(message));
      // What was refused before holds no longer.
      else if (news.is_collecting) setTrouble('');
      take(news);
    }
  });
  useEffect(() => window.listingApp.onEvent(event => hear(event as unknown as SourcingEvent)), []);

  return { status, read: polled.read, take, trouble, setTrouble };
}

export type Collection = ReturnType<typeof useCollection>;
