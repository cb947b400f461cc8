/*
 * Reads and changes the stored records of offers through commands. A change waits for its turn,
 * reads the record afresh, checks its state and run against the table of steps, and then saves the
 * whole record, not just the difference. Because a lost answer leaves open whether the save
 * arrived, the stored record is compared with the one sent before anything is sent again.
 */
import type { Invoke } from '../../contract/commands/index.ts';
import type { SourcingPreview } from '../../contract/sourcing/preview.ts';
import type {
  ListedRecord,
  QueuedPreview,
  QueueNotes,
  RecordState,
  RecordToSave,
  SourcingRecord,
  UnreadOffer,
} from '../../contract/sourcing/records.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import { pictureFolder, withoutPlaces } from '../pictures.ts';
import { type Origin, STEPS, type StepName } from './offer-states.ts';

/** What a step changes. All else of the record stays. */
export interface StepChange extends Partial<Pick<SourcingRecord, 'plan_id' | 'failure_reason'>> {
  payload?: QueuedPreview | UnreadOffer;
  /**
   * Laid over the payload, so a note wins over a field of the same name there.
   */
  notes?: Partial<QueueNotes>;
}

/** The records of offers. All changes go through `take`, one at a time for each record. */
export interface OfferRecords {
  find(id: string): Promise<SourcingRecord | undefined>;
  listAll(status: RecordState): Promise<ListedRecord[]>;
  /** `run` is the id of the run that takes the step. */
  take(
    step: StepName,
    id: string,
    change: StepChange | ((before: SourcingRecord | undefined) => StepChange),
    run?: string,
  ): Promise<SourcingRecord>;
}

/** The record is in a state from which there is no such step, or belongs to another run. */
export class StepRefused extends Refusal {
  constructor(state: Origin) {
    // A record that a run is working on gets its own message; in other states the seller is told
    // to open it again.
    const hasBegun = state === 'preparing' || state === 'generating';
    super(
      hasBegun ? '方案已开始准备，不能再修改或跳过；请核对原方案状态' : '这款商品的状态刚刚变了，请重新打开',
    );
  }
}

const GONE = /不存在|not found|NOT_FOUND/i;
const PREVIEW_GONE = '商品预览已失效，请从采集记录重新打开';
const UNTITLED = '未命名的1688商品';
const PAGE = 100;

export function openRecords(root: string, invoke: Invoke): OfferRecords {
  const inTurn = createTurns();

  async function find(id: string): Promise<SourcingRecord | undefined> {
    try {
      return await invoke('sourcing1688.record_get', { id });
    } catch (error) {
      // Only an error that says the record doesn't exist counts as no record. Were others
      // swallowed too, a failed read would make a known offer look new.
      if (GONE.test(messageOf(error))) return undefined;
      throw error;
    }
  }

  /** When its answer is lost, the record itself tells whether it has arrived. Else it is sent again, once. */
  async function save(record: RecordToSave, isRepeated = false): Promise<SourcingRecord> {
    try {
      return await invoke('sourcing1688.record_save', record);
    } catch (error) {
      // When this read fails as well, the error of the save decides what happens.
      const stored = await find(record.id).catch(() => undefined);
      if (stored && isSaved(stored, record)) return stored;
      // Errors that leave no doubt are thrown at once, as is the second failure.
      if (isRepeated || !leavesDoubt(messageOf(error))) throw error;
      return save(record, true);
    }
  }

  return {
    find,
    async listAll(status) {
      const found = new Map<string, ListedRecord>();
      // Starting at -1 lets the first page through. With a total of 250, three pages are read.
      // Should the total be higher than what can be found, the loop ends after a page that brings
      // no new id.
      for (let page = 1, known = -1; found.size > known; page += 1) {
        known = found.size;
        const { items, total } = await invoke('sourcing1688.records_list', { status, page, page_size: PAGE });
        for (const row of items) found.set(row.id, row);
        if (found.size >= total) break;
      }
      return [...found.values()];
    },
    take: (step, id, change, run) =>
      inTurn(id, async () => {
        // Read inside the turn, so that the check and `change` see what the step before has saved.
        const before = await find(id);
        const state = before?.status ?? 'new';
        const from: readonly Origin[] = STEPS[step].from;
        const owner = before?.payload.queue_run_id ?? '';
        // Without `run`, the state alone decides.
        if (!from.includes(state) || (run !== undefined && run !== owner)) throw new StepRefused(state);

        const changed = typeof change === 'function' ? change(before) : change;
        // A new payload replaces the old one entirely; without one, the stored payload stays. An
        // offer with neither can't be saved.
        const content = changed.payload ?? before?.payload;
        if (!content) throw refuse(PREVIEW_GONE);
        const payload = { ...content, ...changed.notes } as QueuedPreview;
        const { to } = STEPS[step];
        const status = to === 'same' ? (before?.status ?? 'skipped') : to;
        const { source, title, images } = payload;
        const offer_id = source.id ?? '';
        // An empty `plan_id` or `failure_reason` clears the stored one, while undefined keeps it.
        // `expected_queue` names the state and run that were read above, and is left out for a new
        // record.
        return save({
          id,
          offer_id,
          source_url: source.url,
          title: title || UNTITLED,
          payload: { ...payload, ...(images && { images: withoutPlaces(images) }), queue_status: status },
          image_dir: pictureFolder(root, offer_id),
          status,
          plan_id: changed.plan_id ?? before?.plan_id ?? '',
          failure_reason: changed.failure_reason ?? before?.failure_reason ?? '',
          force_new: true,
          ...(before && { expected_queue: { status: before.status, run_id: owner } }),
        });
      }),
  };
}

function isSaved(
  stored: SourcingRecord,
  { status, plan_id, failure_reason, payload }: RecordToSave,
): boolean {
  // The payload is compared by digest and covers `queue_status` and the run's id, so the record as
  // it was before the step isn't mistaken for the saved one when these have changed.
  return (
    stored.status === status &&
    stored.plan_id === plan_id &&
    stored.failure_reason === failure_reason &&
    canonicalDigest(stored.payload) === canonicalDigest(payload)
  );
}

/** The offer that a record keeps. One whose page couldn't be read has none. */
export function shownIn(payload: SourcingPreview | UnreadOffer | undefined): SourcingPreview {
  // An empty list of SKUs passes; only a payload without the list is refused.
  if (!payload?.skus) throw refuse(PREVIEW_GONE);
  return payload;
}
