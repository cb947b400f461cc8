import { setTimeout as pause } from 'node:timers/promises';
import type { Invoke } from '../contract/commands/index.ts';
import type { LoggedOut } from '../contract/listings/link-preview.ts';
import type { SourcingStatus } from '../contract/sourcing/offers.ts';
import type { PreviewPatch, SourcingPreview } from '../contract/sourcing/preview.ts';
import type {
  GenerationAnswer,
  RecordPage,
  RecordQuery,
  SourcingEvent,
  SourcingRecord,
} from '../contract/sourcing/records.ts';
import type { ForeignWindow } from '../platform/desktop/foreign-window.ts';
import type { Question } from '../platform/desktop/index.ts';
import { messageOf } from '../platform/failure.ts';
import { refuse } from '../platform/refusal.ts';
import { createRepeats } from '../platform/simultaneous-requests.ts';
import { createTurns } from '../platform/turns.ts';
import { waitAtMost } from '../platform/wait.ts';
import { createOfferReader, offerURL } from '../readers/offer-reader/index.ts';
import { createCollection } from './collection.ts';
import { revise } from './offer-edits.ts';
import { createOverlay } from './overlay/index.ts';
import { located } from './pictures.ts';
import { createQueue } from './plan-queue/index.ts';
import { openRecords, shownIn } from './plan-queue/records.ts';

/** Offers of the wholesale market on their way to product plans. */
export interface Sourcing {
  /** Shows the window of the market, or an offer in it. */
  open(link?: string): Promise<SourcingStatus>;
  status(): Promise<SourcingStatus>;
  logout(): Promise<LoggedOut>;
  readCurrent(): Promise<SourcingPreview>;
  startBatch(links: unknown): Promise<{ started: true; count: number }>;
  stopBatch(): { stopped: true; retained: number };
  resumeBatch(): { resumed: true };
  preview(id: string): Promise<SourcingPreview>;
  change(id: string, patch: PreviewPatch): Promise<SourcingPreview>;
  generate(id: string, patch: PreviewPatch | undefined, isRetry: boolean): Promise<GenerationAnswer>;
  /** Only what waits in the queue can be cancelled. */
  skip(id: string, isCancelled: boolean): Promise<{ skipped: true }>;
  list(query: RecordQuery): Promise<RecordPage>;
  record(id: string): Promise<SourcingRecord>;

  /** How much is under way. */
  underWay(): number;
  /** Begins nothing new until `resume`. */
  pauseAll(): { resume(): void };
  /** Ends what nobody pays for, and waits for a plan that the model is writing. */
  close(): Promise<void>;
}

export interface SourcingOptions {
  /** The project root. */
  root: string;
  invoke: Invoke;
  /** Tells the page something. */
  send(event: SourcingEvent): void;
  /** The index of the chosen button. */
  ask(question: Question): Promise<number>;
  /** Brings the program's own window to the front. */
  comeBack(): Promise<void>;
  wait?(ms: number): Promise<void>;
  now?(): number;
}

export function create(options: SourcingOptions): Sourcing {
  const { root, invoke, send, ask, comeBack, wait = pause, now = Date.now } = options;
  let isClosed = false;
  let paused = 0;
  const mayGoOn = () => !isClosed && paused === 0;
  let halted = Promise.withResolvers<undefined>();
  /** Undefined when nothing new may begin any more. */
  const untilHalted = <T>(work: Promise<T>): Promise<T | undefined> => Promise.race([work, halted.promise]);

  /** The answers to questions about records, until somebody has taken them. */
  const answers = new Map<string, Promise<number>>();

  /** A question stays open while an update is prepared. When nothing is installed, its answer still counts. */
  async function askAbout(id: string, question: Question): Promise<number | undefined> {
    const answer = answers.get(id) ?? ask(question);
    answers.set(id, answer);
    try {
      return await untilHalted(answer);
    } finally {
      if (mayGoOn()) answers.delete(id);
    }
  }

  const reader = createOfferReader({ root });
  const records = openRecords(root, invoke);
  const shared = {
    root,
    invoke,
    records,
    mayGoOn,
    now,
    tell: send,
    wait: async (ms: number) => void (await untilHalted(wait(ms))),
  };
  const queue = createQueue({ ...shared, ask: askAbout });
  const toFront = () => comeBack().catch(() => {});
  const collection = createCollection({
    ...shared,
    reader,
    openWindow,
    async present(preview) {
      send({ type: 'sourcing1688.preview', preview: await withPlaces(preview) });
      await toFront();
    },
    comeBack: toFront,
  });
  const overlay = createOverlay({
    settings: () => invoke('sourcing1688.settings_get'),
    async saveFilters(filters) {
      await invoke('sourcing1688.settings_save', { ...(await invoke('sourcing1688.settings_get')), filters });
    },
    async generated() {
      const found = await records.listAll('generated');
      return new Set(found.map(({ offer_id }) => offer_id));
    },
    status: collection.status,
    carryOut: (action, urls) =>
      ({
        collect: collection.readCurrent,
        batch: () => collection.start(urls),
        stop: async () => collection.stop(),
        resume: async () => collection.resume(),
        logout,
      })[action](),
    tell: send,
  });
  const joinRepeats = createRepeats();
  /** What the seller changes of an offer while they decide on it comes after the decision. */
  const inTurn = createTurns();

  async function openWindow(): Promise<ForeignWindow> {
    await reader.open();
    const window = reader.getWindow();
    if (!window) throw refuse('1688采集浏览器未打开');
    overlay.install(window);
    return window;
  }

  function logout(): Promise<LoggedOut> {
    overlay.remove();
    return collection.logout();
  }

  /** With its pictures, as far as they are still there. */
  async function withPlaces<Preview extends SourcingPreview>(preview: Preview): Promise<Preview> {
    const images = await located(root, preview.source.id, preview.images);
    const isWhole = images.every(({ name, src }) => name === '' || src !== null);
    return { ...preview, images, omitted: isWhole ? preview.omitted : [...preview.omitted, MISSING_FILES] };
  }

  async function status(): Promise<SourcingStatus> {
    const id = collection.awaiting?.record_id;
    // An offer with a record was decided on. The answer may be lost, or the program may have ended right after.
    const decided = id === undefined ? undefined : await records.find(id).catch(() => undefined);
    if (decided) collection.release(decided.id);
    return collection.status();
  }

  function restore(): void {
    queue
      .restore()
      .catch(error =>
        send({ type: 'sourcing1688.status', needs_review: true, message: messageOf(error).slice(0, 150) }),
      );
  }

  /** As the seller sees it: with its prices as they follow from the rows, and with its pictures. */
  async function record(id: string): Promise<SourcingRecord> {
    const found = await invoke('sourcing1688.record_get', { id });
    if (!found.payload.skus) return found;
    return { ...found, payload: { ...found.payload, ...(await withPlaces(revise(found.payload))) } };
  }

  async function preview(id: string): Promise<SourcingPreview> {
    const { awaiting } = collection;
    if (awaiting?.record_id === id) return withPlaces(awaiting);
    const found = await records.find(id);
    return withPlaces(revise(shownIn(found?.payload)));
  }

  return {
    async open(link) {
      const address = link === undefined ? undefined : offerAddress(link);
      if (address && collection.isReading) throw refuse('正在采集另一款商品，请稍候');
      const window = await openWindow();
      // A page that can't be reached says so itself.
      if (address) await window.load(address).catch(() => {});
      restore();
      return status();
    },
    status,
    logout,
    readCurrent: async () => withPlaces(await collection.readCurrent()),
    startBatch: async links => ({ started: true, count: await collection.start(links) }),
    stopBatch: () => ({ stopped: true, retained: collection.stop() }),
    resumeBatch() {
      collection.resume();
      return { resumed: true };
    },
    preview,
    change: (id, patch) =>
      inTurn(id, async () => {
        if (collection.awaiting?.record_id === id) return withPlaces(collection.change(patch));
        const { payload } = await queue.correct(id, patch);
        return withPlaces(shownIn(payload));
      }),
    generate: (id, patch, isRetry) =>
      joinRepeats(`generate ${id}`, () =>
        inTurn(id, async () => {
          restore();
          const { awaiting } = collection;
          const preview = awaiting?.record_id === id ? awaiting : undefined;
          const answer = await queue.generate(id, { preview, patch, isRetry });
          collection.release(id);
          return answer;
        }),
      ),
    skip: (id, isCancelled) =>
      inTurn(id, async () => {
        const { awaiting } = collection;
        await queue.skip(id, { preview: awaiting?.record_id === id ? awaiting : undefined, isCancelled });
        collection.release(id);
        return { skipped: true };
      }),
    async list(query) {
      restore();
      const found = await invoke('sourcing1688.records_list', query);
      const items = found.items.map(async item => {
        const [thumbnail = null] = await located(root, item.offer_id, item.thumbnail ? [item.thumbnail] : []);
        return { ...NOT_LISTED, ...item, thumbnail };
      });
      const { queue_summary = {}, total = found.items.length } = found;
      return { ...found, queue_summary, total, items: await Promise.all(items) };
    },
    record,
    underWay: () => Number(queue.isRunning()) + Number(collection.isReading),
    pauseAll() {
      paused += 1;
      halted.resolve(undefined);
      return {
        resume() {
          paused -= 1;
          if (mayGoOn()) halted = Promise.withResolvers();
          queue.goOn();
          collection.goOn();
        },
      };
    },
    async close() {
      isClosed = true;
      halted.resolve(undefined);
      overlay.remove();
      await collection.close();
      await waitAtMost(LAST_PLAN_MS, queue.idle());
    },
  };
}

/** A plan is written in two minutes. One whose answer was lost would keep the program from starting again. */
const LAST_PLAN_MS = 5 * 60_000;
/** The seller's own sidecar may leave these out of its lists. */
const NOT_LISTED = { cost: '', price: '', generation_stage: '', prepare_error_phase: '', failure_reason: '' };
const MISSING_FILES = '图片文件未找到或格式不支持';

function offerAddress(link: string): string {
  try {
    return offerURL(link);
  } catch {
    throw refuse('只允许打开1688商品详情链接');
  }
}
