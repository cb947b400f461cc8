import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { followedState } from './followed-state.ts';
import { keepEqual } from './keep-equal.ts';
import { onlyNewest } from './only-newest.ts';
import { failureText } from './ui-report.ts';

interface Poll {
  /** How long after the last read the next one begins. It may change at any time. */
  everyMs(): number;
  /** Shows by itself what it has read, and why it has failed. */
  read(): Promise<unknown>;
}

/** How often the polling checks whether it is time for the next read. */
const TICK_MS = 500;

const SELLER_COMES_OR_GOES = ['focus', 'blur', 'visibilitychange'];

/**
 * Reads once, and then again and again while the seller looks at the window, and at once when they come back to it. While a
 * read is open, no other one begins. Returns the function that ends the polling.
 */
export function startPolling({ everyMs, read }: Poll): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  let waitedMs = 0;
  let reading = false;

  async function poll(): Promise<void> {
    waitedMs = 0;
    if (reading) return;
    reading = true;
    await read().catch(() => {});
    reading = false;
  }

  function tick(): void {
    waitedMs += TICK_MS;
    if (waitedMs >= everyMs()) void poll();
  }

  function followSeller(): void {
    const watched = !document.hidden && document.hasFocus();
    if (watched === (timer !== undefined)) return;
    clearInterval(timer);
    timer = watched ? setInterval(tick, TICK_MS) : undefined;
    if (watched) void poll();
  }

  for (const event of SELLER_COMES_OR_GOES) window.addEventListener(event, followSeller);
  followSeller();
  // A window beside another program is seen, too. Without this read, it would seem to load for ever.
  if (timer === undefined) void poll();
  return () => {
    clearInterval(timer);
    for (const event of SELLER_COMES_OR_GOES) window.removeEventListener(event, followSeller);
  };
}

interface Polled<T> {
  /** The last answer. It stays when a later read fails. */
  content?: T;
  /** Why the last read has failed, as the original message. */
  failure?: string;
}

/**
 * What a command answers, for content that changes by itself. It is read again and again while the page is open, and the
 * page is drawn again only when the answer is different. `read` reads at once. `show` takes over what the page has learned
 * in another way. When a component asks for something else, such as the next page of a list, give it a new `key`.
 */
export function usePolled<T>(everyMs: number, ask: () => Promise<T>) {
  const [polled] = useState(() => followedState<Polled<T>>({}));
  const [reads] = useState(onlyNewest);

  function show(news: Polled<T>): void {
    reads.dropOpen();
    const before = polled.state();
    polled.change(keepEqual(before, { ...before, failure: undefined, ...news }));
  }

  async function read(): Promise<void> {
    const isNewest = reads.begin();
    const news = await ask().then(
      content => ({ content }),
      failure => ({ failure: failureText(failure) }),
    );
    if (isNewest()) show(news);
  }

  const poll = useEffectEvent(read);
  useEffect(() => startPolling({ everyMs: () => everyMs, read: poll }), [everyMs]);

  return { ...useSyncExternalStore(polled.subscribe, polled.state), read, show };
}
