import { randomUUID } from 'node:crypto';
import type { Invoke } from '../contract/commands/index.ts';
import { MOST_OFFERS_AT_ONCE } from '../contract/limits.ts';
import type { LoggedOut } from '../contract/listings/link-preview.ts';
import type { OfferExtract, SourcingStatus } from '../contract/sourcing/offers.ts';
import type { PreviewPatch, SourcingPreview } from '../contract/sourcing/preview.ts';
import type { SourcingEvent } from '../contract/sourcing/records.ts';
import { messageOf } from '../platform/failure.ts';
import { refuse } from '../platform/refusal.ts';
import { type OfferReader, offerURL } from '../readers/offer-reader/index.ts';
import { offerIdOf } from '../readers/offer-reader/links.ts';
import { prepare } from './new-offer.ts';
import { categoryPath, revise } from './offer-edits.ts';
import { imagesFor } from './pictures.ts';
import { type OfferRecords, shownIn } from './plan-queue/records.ts';
import { applyRows } from './row-edits.ts';
import { openUndecidedOffers } from './undecided-offers.ts';

/** Reads one offer after another, each when the seller has decided on the one before. */
export interface Collection {
  /** The offer that waits for the seller's decision. */
  readonly awaiting: SourcingPreview | undefined;
  readonly isReading: boolean;
  status(): Promise<SourcingStatus>;
  readCurrent(): Promise<SourcingPreview>;
  /** Begins with a batch. Returns how many offers it has. */
  start(links: unknown): Promise<number>;
  /** Returns how many offers of the batch were read or tried. */
  stop(): number;
  resume(): void;
  /** Reads the next offer of the batch, unless something holds it back. */
  goOn(): void;
  /** Changes the offer that waits. */
  change(patch: PreviewPatch): SourcingPreview;
  /** The seller has decided on the offer with this id. */
  release(id: string): void;
  logout(): Promise<LoggedOut>;
  /** Ends a read that is under way. */
  close(): Promise<void>;
}

interface Surroundings {
  root: string;
  reader: OfferReader;
  /** Opens the reader's window, with all that the seller finds there. */
  openWindow(): Promise<unknown>;
  invoke: Invoke;
  records: Pick<OfferRecords, 'take'>;
  tell(event: SourcingEvent): void;
  /** Shows an offer to the seller, who may be looking at the window of the market. */
  present(preview: SourcingPreview): Promise<void>;
  /** Brings the program to the front, where the seller sees what could not be read. */
  comeBack(): Promise<void>;
  /** Not when the program ends, or prepares an update. */
  mayGoOn(): boolean;
  wait(ms: number): Promise<void>;
  now(): number;
}

/** From the beginning of one read to that of the next, so that the market isn't asked more often than by a person. */
const PACE_MS = 5000;

const UNREAD = '采集未完成';

export function createCollection(surroundings: Surroundings): Collection {
  const { root, reader, openWindow, invoke, records, tell, present, comeBack, mayGoOn, wait, now } =
    surroundings;
  const undecided = openUndecidedOffers(root);
  let isReading = false;
  let isStepping = false;
  let lastStart = 0;
  /** What the last end of the program has cut off goes on when the seller says so. */
  let batch = newBatch({ links: undecided.current.links, isStopped: true });
  /** Ends with the login: what is read after that doesn't count. */
  let session = new AbortController();

  function endSession(): void {
    session.abort(refuse('采集已停止'));
    session = new AbortController();
    batch = newBatch({ isStopped: true });
  }

  /** Stores which offer waits now, and what is left of the batch. An offer that is being read counts as left. */
  function keep(offer: SourcingPreview | undefined): void {
    undecided.keep({ offer, links: batch.links.slice(batch.next) });
  }

  function progress() {
    return {
      // Also between two offers of a batch.
      is_collecting: isReading || (isStepping && nextLink() !== undefined),
      batch_paused: batch.isPaused,
      batch_remaining: batch.links.length - batch.next,
      awaiting_record_id: undecided.current.offer?.record_id ?? '',
    };
  }

  async function status(): Promise<SourcingStatus> {
    return { ...(await reader.status()), ...progress() };
  }

  function requireFree(): void {
    if (!mayGoOn()) throw refuse('正在准备安装更新，请稍候');
    if (undecided.current.offer) throw refuse('上一款商品还没有决定，请先在软件里生成方案或跳过');
    if (isReading) throw refuse('正在采集另一款商品，请稍候');
  }

  async function collect(read: () => Promise<OfferExtract>): Promise<SourcingPreview> {
    requireFree();
    isReading = true;
    lastStart = now();
    tell({ type: 'sourcing1688.status', ...progress() });
    const { signal } = session;
    try {
      const offer = await read();
      signal.throwIfAborted();
      const settings = await invoke('sourcing1688.settings_get');
      const [pictures, category_recommendations] = await Promise.all([
        imagesFor(offer, root, signal),
        // Without them, the seller chooses the category.
        recommendations(offer).catch(() => []),
      ]);
      signal.throwIfAborted();
      const prepared = prepare(offer, settings);
      const omitted = [...prepared.omitted, ...pictures.omitted];
      const category_path = category_recommendations[0]?.path ?? '';
      const content = { ...prepared, ...pictures, omitted, category_recommendations };
      const preview = revise(content, { category_path });
      keep(preview);
      return preview;
    } finally {
      isReading = false;
      tell({ type: 'sourcing1688.status', ...progress() });
    }
  }

  async function recommendations({ title, attributes, category }: OfferExtract) {
    const order = {
      title: title ?? '',
      attributes: attributes.map(({ value }) => ({ value })),
      source_category: category ?? '',
    };
    const found = await invoke('builder.category_recommend', order);
    return found.map(({ path, ...others }) => ({ ...others, path: categoryPath(path) }));
  }

  /** What could not be read stays in the list, from where the seller gets back to its page. */
  async function noteUnread(address: string, failure_reason: string): Promise<void> {
    const id = offerIdOf(address);
    if (id === undefined) return;
    const record_id = randomUUID();
    const payload = { record_id, title: UNREAD, source: { id, url: offerURL(address) } };
    const notes = { prepare_error_phase: 'read' as const };
    await records.take('miss', record_id, { payload, notes, failure_reason });
    tell({ type: 'sourcing1688.records_changed' });
  }

  function goOn(): void {
    step().catch(error => {
      batch.isPaused = true;
      tell({ type: 'sourcing1688.status', batch_paused: true, message: messageOf(error) });
    });
  }

  /** Undefined while something holds the batch back. */
  function nextLink(): string | undefined {
    const isHeld = batch.isStopped || batch.isPaused || undecided.current.offer || isReading || !mayGoOn();
    return isHeld ? undefined : batch.links[batch.next];
  }

  async function step(): Promise<void> {
    if (isStepping || !nextLink()) return;
    isStepping = true;
    try {
      await wait(Math.max(0, lastStart + PACE_MS - now()));
      // Meanwhile, the seller may have ended this batch and begun another one.
      const link = nextLink();
      if (!link) return;
      batch.next += 1;
      const { signal } = session;
      try {
        const preview = await collect(async () => {
          if (!reader.getWindow()) await openWindow();
          return reader.readOffer(link);
        });
        await present(preview);
        return;
      } catch (error) {
        if (signal.aborted) return;
        const { needs_verification, logged_in } = await reader.status();
        // Whoever has closed the window doesn't want to see it again for the next offer.
        batch.isPaused = needs_verification || !logged_in || !reader.getWindow();
        await noteUnread(link, messageOf(error));
        if (!signal.aborted) keep(undecided.current.offer);
        tell({ type: 'sourcing1688.status', ...(await status()) });
        if (!batch.isPaused && batch.next >= batch.links.length) await comeBack();
      }
    } finally {
      isStepping = false;
    }
    goOn();
  }

  /** After the last offer of a batch, the seller ticks the next ones, unless they have gone elsewhere meanwhile. */
  async function showResults(): Promise<void> {
    const { results, links, next } = batch;
    const window = reader.getWindow();
    if (!results || !window || next < links.length) return;
    batch.results = '';
    if (offerIdOf(await window.address()) === offerIdOf(links.at(-1) ?? '')) await window.load(results);
  }

  return {
    get awaiting() {
      return undecided.current.offer;
    },
    get isReading() {
      return isReading;
    },
    status,
    async readCurrent() {
      const { signal } = session;
      let address = '';
      try {
        const preview = await collect(async () => {
          address = (await reader.getWindow()?.address()) ?? '';
          return reader.readCurrentOffer();
        });
        await present(preview);
        return preview;
      } catch (error) {
        if (!signal.aborted && !undecided.current.offer)
          await noteUnread(address, '当前商品未读取，请核对登录、验证或商品页面结构').catch(() => {});
        // A batch has waited for this read.
        goOn();
        throw error;
      }
    },
    async start(links) {
      const [{ url_kind }, results] = await Promise.all([reader.status(), reader.getWindow()?.address()]);
      requireFree();
      if (url_kind !== 'search') throw refuse('请在1688搜索结果页勾选商品，再批量采集');
      if (!batch.isStopped && batch.next < batch.links.length)
        throw refuse('上一批商品还没有采集完，请等它完成或先点“停止”');
      if (!Array.isArray(links) || links.length === 0) throw refuse('请先勾选要采集的商品');
      if (links.length > MOST_OFFERS_AT_ONCE)
        throw refuse(`一次最多采集 ${MOST_OFFERS_AT_ONCE} 款商品，现在勾选了 ${links.length} 款`);
      const distinct = [...new Set(links.map(linkInBatch))];
      batch = newBatch({ links: distinct, results });
      keep(undefined);
      goOn();
      return distinct.length;
    },
    stop() {
      batch.isStopped = true;
      return batch.next;
    },
    resume() {
      batch.isStopped = false;
      batch.isPaused = false;
      goOn();
    },
    goOn,
    change(patch) {
      const preview = applyRows(shownIn(undecided.current.offer), patch);
      keep(preview);
      return preview;
    },
    release(id) {
      if (undecided.current.offer?.record_id !== id) return;
      keep(undefined);
      goOn();
      showResults().catch(() => {});
    },
    logout() {
      endSession();
      keep(undecided.current.offer);
      return reader.logout();
    },
    async close() {
      endSession();
      await Promise.all([reader.close(), undecided.stored()]);
    },
  };
}

/** `results` is the search in which the offers were ticked. */
function newBatch({ links = [] as string[], results = '', isStopped = false }) {
  return { links, next: 0, results, isStopped, isPaused: false };
}

function linkInBatch(link: unknown): string {
  try {
    return offerURL(String(link));
  } catch {
    throw refuse('批量采集只接受商品详情链接');
  }
}
