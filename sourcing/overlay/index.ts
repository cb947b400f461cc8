import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { SearchCard, SourcingStatus } from '../../contract/sourcing/offers.ts';
import type { SourcingSettings } from '../../contract/sourcing/preview.ts';
import type { SourcingEvent } from '../../contract/sourcing/records.ts';
import { type ForeignWindow, PageChangedError } from '../../platform/desktop/foreign-window.ts';
import { waitAtMost } from '../../platform/wait.ts';
import { SEARCH_SCRIPT } from '../../readers/offer-reader/index.ts';
import { createToolbarClicks, failureText } from './after-toolbar-click.ts';
import type { Filters, ToolbarAction } from './in-page.ts';
import { labelOf } from './label-texts.ts';
import { noticeOf } from './notices.ts';
import { LABEL_SCRIPT, LOOK_SCRIPT, OPEN_SCRIPT } from './scripts.ts';
import { checkedFilters, checkedRequest } from './seller-request.ts';

/** Our toolbar, filters and labels in the pages in which the seller searches for offers. */
export interface Overlay {
  /** Puts the toolbar into the window's pages, until `remove`. Again for the same window, it does nothing. */
  install(window: ForeignWindow): void;
  /** Ends the poll. */
  remove(): void;
}

interface Surroundings {
  settings(): Promise<SourcingSettings>;
  saveFilters(filters: Filters): Promise<void>;
  /** The ids of the offers that have a plan already. */
  generated(): Promise<ReadonlySet<string>>;
  status(): Promise<SourcingStatus>;
  carryOut(action: ToolbarAction, urls: string[]): Promise<unknown>;
  tell(event: SourcingEvent): void;
}

const LOOK_MS = 200;
const REFRESH_MS = 800;

export function createOverlay(surroundings: Surroundings): Overlay {
  let current: { window: ForeignWindow; end: AbortController } | undefined;

  function remove(): void {
    current?.end.abort();
    current = undefined;
  }

  return {
    install(window) {
      if (current?.window === window) return;
      remove();
      const end = new AbortController();
      current = { window, end };
      void follow(window, surroundings, end.signal);
    },
    remove,
  };
}

/** Looks again and again at what the seller does in the window. Nothing that fails there ends it. */
async function follow(window: ForeignWindow, surroundings: Surroundings, end: AbortSignal): Promise<void> {
  const { settings, saveFilters, generated } = surroundings;
  /** Whoever logs out needn't be told that this has ended what was being read. */
  const tell: Surroundings['tell'] = event => end.aborted || surroundings.tell(event);
  const clicks = createToolbarClicks({ ...surroundings, tell });
  let address = '';
  let filters = checkedFilters(undefined);
  let withPlan: ReadonlySet<string> = new Set();
  let status: SourcingStatus | undefined;
  let refreshed = 0;
  let refreshing: Promise<void> | undefined;
  let hasTrouble = false;

  while (!end.aborted && !window.closed) {
    try {
      await look();
      hasTrouble = false;
      await pause(LOOK_MS);
    } catch (error) {
      // While the page goes to another one, it has no answer.
      const isTrouble = !(error instanceof PageChangedError || end.aborted || window.closed);
      if (isTrouble && !hasTrouble)
        tell({ type: 'sourcing1688.status', needs_review: true, message: failureText(error) });
      hasTrouble = isTrouble;
      await pause(isTrouble ? REFRESH_MS : LOOK_MS);
    }
  }

  async function look(): Promise<void> {
    const isCollecting = clicks.isReading || status?.is_collecting === true;
    const notice = clicks.outcome ?? (status ? noticeOf({ ...status, is_collecting: isCollecting }) : null);
    const request = checkedRequest(await window.run(LOOK_SCRIPT, { isCollecting, notice }));
    if (!request) {
      filters = checkedFilters((await settings()).filters);
      await window.run(OPEN_SCRIPT, filters);
      address = '';
      return;
    }
    if (request.action) void clicks.carryOut(request.action, request.links);
    if (request.address !== address) {
      if (!clicks.isReading) clicks.forget();
      withPlan = await generated();
      address = request.address;
      refreshed = 0;
    }
    if (Date.now() - refreshed >= REFRESH_MS) {
      refreshed = Date.now();
      refreshing ??= refresh(request.filters !== null).finally(() => {
        refreshing = undefined;
      });
      // When the sidecar is slow, the seller's next click doesn't wait for it.
      await waitAtMost(REFRESH_MS, refreshing);
    }
    if (request.filters && !isDeepStrictEqual(request.filters, filters)) {
      const { filters: wanted } = request;
      // They hold in the page. When they can't be stored, the next poll tries it again.
      await saveFilters(wanted).then(
        () => {
          filters = wanted;
        },
        () => {},
      );
    }
  }

  async function refresh(hasResults: boolean): Promise<void> {
    if (hasResults) await label();
    await readStatus();
  }

  async function label(): Promise<void> {
    const [{ multiplier }, cards] = await Promise.all([settings(), window.run(SEARCH_SCRIPT)]);
    const found = Array.isArray(cards) ? (cards as SearchCard[]) : [];
    const labels = found.map(card => labelOf(card, { multiplier, isGenerated: withPlan.has(card.id) }));
    await window.run(LABEL_SCRIPT, labels);
  }

  async function readStatus(): Promise<void> {
    const now = await surroundings.status();
    if (hasTrouble || !isDeepStrictEqual(now, status)) tell({ type: 'sourcing1688.status', ...now });
    status = now;
  }
}
