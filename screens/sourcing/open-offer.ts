import type { PreviewPatch, RowEdit, SourcingPreview } from '../../contract/sourcing/preview.ts';
import type { ListedRecord, SourcingRecord } from '../../contract/sourcing/records.ts';
import { ask, type Question } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { NO_LIMIT, READ_LIMIT, SAVE_LIMIT, STEP_LIMIT } from '../kit/time-limit.ts';

/** The offer that the seller looks at. */
export interface OpenOfferState {
  /** Null while none is open. */
  preview: SourcingPreview | null;
  /** Null for an offer that was just read: the seller hasn't decided on it yet. */
  record: OfferRecord | null;
  /** How many changes are on their way. */
  saving: number;
  /** The decision that is being carried out. `close` waits for the last changes. */
  deciding: 'generate' | 'skip' | 'close' | null;
  /** Why the last step has failed; empty when it hasn't. */
  failure: string;
}

export type OfferRecord = Omit<SourcingRecord, 'payload'> & Pick<ListedRecord, 'generation_stage'>;

/** Only `send` and `correct` throw. Of all others, the state tells what has failed. */
export interface OpenOffer extends Followed<OpenOfferState> {
  /** Shows an offer that was just read. Answers false while another one is open: then it has to wait. */
  showNew(record_id: string): Promise<boolean>;
  /** Shows an offer that was decided on. */
  showRecord(id: string): Promise<void>;
  /**
   * Changes may follow each other without waiting. Each is sent after the answer to the one before, so none is overtaken.
   * Rejects with the reason when it is refused: whoever sends it tells the seller.
   */
  send(patch: PreviewPatch): Promise<void>;
  /** The same for one row. The seller is asked before a price that they have typed is calculated again. */
  correct(row_key: string, edit: RowEdit): Promise<void>;
  /** The same for what has no place of its own for a reason. */
  change(patch: PreviewPatch): Promise<void>;
  /** Answers whether all changes that are on their way were taken. */
  settle(): Promise<boolean>;
  /** Has a plan generated. The offer closes, unless the seller wants to look at an earlier plan first. */
  generate(): Promise<void>;
  skip(): Promise<void>;
  /**
   * Closing a new offer skips it. When that fails, closing it again leaves it undecided, with the reason. Any other offer
   * stays as it is.
   */
  close(): Promise<void>;
  /** Reads again how far the plan is, while it is being made. */
  follow(): Promise<void>;
}

/** Once its run has begun, an offer is only shown. */
export function isClosed({ record }: Pick<OpenOfferState, 'record'>): boolean {
  return record !== null && ['preparing', 'generating', 'generated'].includes(record.status);
}

const NONE: OpenOfferState = { preview: null, record: null, saving: 0, deciding: null, failure: '' };

const REPLACE_PRICE: Question = {
  title: '将替换人工售价',
  content: '该 SKU 已手填售价，修改成本、运费或系数需要明确替换人工售价。',
  okText: '重新计算',
  cancelText: '取消',
};

/** `changed` is called when the list of offers has to be read again. */
export function createOpenOffer(changed: () => void): OpenOffer {
  const { state, subscribe, change: set } = followedState<OpenOfferState>(NONE);
  const openings = onlyNewest();
  let isOpen = openings.begin();
  let isReading = false;
  /** Ends with the answer to the last change, and never fails. */
  let lastAnswer: Promise<unknown> = Promise.resolve();
  /** How many changes were refused, by the host or by the seller. */
  let refused = 0;
  let canSkip = true;

  async function show(read: () => Promise<Pick<OpenOfferState, 'preview' | 'record'>>): Promise<boolean> {
    hide();
    const isWanted = openings.begin();
    isOpen = isWanted;
    isReading = true;
    try {
      const found = await read();
      if (isWanted()) set(found);
      return isWanted();
    } catch (failure) {
      if (isWanted()) set({ failure: userErrorText(failure) });
      return false;
    } finally {
      if (isWanted()) isReading = false;
    }
  }

  async function showNew(record_id: string): Promise<boolean> {
    const { preview } = state();
    if (preview || isReading) return preview?.record_id === record_id;
    return show(async () => ({
      preview: await invokeInBackground('sourcing1688.preview', { record_id }, READ_LIMIT),
      record: null,
    }));
  }

  async function readRecord(id: string): Promise<Pick<OpenOfferState, 'preview' | 'record'>> {
    const { payload, ...record } = await invokeInBackground('sourcing1688.record_get', { id }, READ_LIMIT);
    if (!payload.skus) throw new Error(record.failure_reason);
    return { preview: payload, record: { ...record, generation_stage: payload.generation_stage } };
  }

  /** After a step that has failed: the offer's run may have begun, or a decision may have arrived without an answer. */
  async function readAgain(id: string, isWanted: () => boolean): Promise<void> {
    const found = await readRecord(id).catch(() => null);
    if (found && isWanted()) set({ ...found, preview: keepEqual(state().preview, found.preview) });
  }

  /** `patchFor` gets the offer as it is after all earlier changes. Without a patch, nothing is changed. */
  async function sendNext(
    patchFor: (preview: SourcingPreview) => Promise<PreviewPatch | null>,
  ): Promise<void> {
    const isWanted = isOpen;
    const { preview: shown, saving } = state();
    if (!shown) return;
    const { record_id } = shown;
    set({ saving: saving + 1, failure: '' });
    const answer = lastAnswer.then(async () => {
      const patch = await patchFor((isWanted() && state().preview) || shown);
      if (patch)
        return invokeInBackground('sourcing1688.preview_update', { record_id, preview: patch }, SAVE_LIMIT);
      refused += 1;
      return null;
    });
    lastAnswer = answer.catch(() => {
      if (isWanted()) refused += 1;
    });
    try {
      const next = await answer;
      // Rows that stay the same aren't drawn again.
      if (next && isWanted()) set({ preview: keepEqual(state().preview, next) });
    } catch (failure) {
      if (isWanted() && state().record) await readAgain(record_id, isWanted);
      throw new Error(userErrorText(failure));
    } finally {
      if (isWanted()) set({ saving: state().saving - 1 });
    }
  }

  const send = (patch: PreviewPatch) => sendNext(async () => patch);

  function correct(row_key: string, edit: RowEdit): Promise<void> {
    const isBasis = ['cost', 'shipping_fee', 'multiplier'].some(name => name in edit);
    return sendNext(async ({ expanded_skus }) => {
      const row = expanded_skus.find(row => row.row_key === row_key);
      if (!isBasis || !row?.manual_price) return { row_updates: [{ row_key, ...edit }] };
      if (!(await ask(REPLACE_PRICE))) return null;
      return { row_updates: [{ row_key, ...edit, replace_manual_price: true }] };
    });
  }

  async function change(patch: PreviewPatch): Promise<void> {
    const isWanted = isOpen;
    await send(patch).catch(failure => {
      if (isWanted()) set({ failure: userErrorText(failure) });
    });
  }

  async function settle(): Promise<boolean> {
    const before = refused;
    await lastAnswer;
    return refused === before;
  }

  /** The offer closes once `carryOut` answers true. */
  async function decide(
    deciding: 'generate' | 'skip',
    carryOut: (record_id: string, isWanted: () => boolean) => Promise<boolean>,
  ): Promise<void> {
    const { preview, deciding: before } = state();
    if (!preview || before) return;
    const isWanted = isOpen;
    const { record_id } = preview;
    set({ deciding, failure: '' });
    try {
      const isDone = await carryOut(record_id, isWanted);
      if (isDone && isWanted()) hide();
    } catch (failure) {
      await readAgain(record_id, isWanted);
      if (isWanted()) set({ failure: userErrorText(failure) });
    } finally {
      if (isWanted()) set({ deciding: null });
      changed();
    }
  }

  const generate = () =>
    decide('generate', async (record_id, isWanted) => {
      // The page says what is wrong.
      if (!(await settle()) || (isWanted() && !state().preview?.can_generate)) return false;
      const isDoubtful = state().record?.status === 'needs_review';
      const answer = await invokeInBackground(
        'sourcing1688.generate',
        { record_id, ...(isDoubtful && { queue_action: 'retry' as const }) },
        // The host may ask the seller first.
        isDoubtful ? NO_LIMIT : STEP_LIMIT,
      );
      if (answer.needs_review) await readAgain(record_id, isWanted);
      return !answer.needs_review;
    });

  const skip = () =>
    decide('skip', async record_id => {
      await invokeInBackground('sourcing1688.skip', { record_id }, STEP_LIMIT);
      return true;
    });

  async function closeNew(): Promise<void> {
    const { failure } = state();
    if (!canSkip) {
      hide();
      return set({ failure });
    }
    const isWanted = isOpen;
    await skip();
    if (isWanted()) canSkip = false;
  }

  async function close(): Promise<void> {
    if (!state().record) return closeNew();
    const isWanted = isOpen;
    // Who closes it once more doesn't want to wait.
    if (state().deciding !== 'close') {
      set({ deciding: 'close' });
      const isTaken = await settle();
      if (!isWanted()) return;
      set({ deciding: null });
      if (!isTaken) return;
    }
    hide();
    changed();
  }

  function hide(): void {
    openings.dropOpen();
    isReading = false;
    canSkip = true;
    // The next offer doesn't wait for an answer that may never come.
    lastAnswer = Promise.resolve();
    set(NONE);
  }

  async function follow(): Promise<void> {
    const { record } = state();
    if (record && isClosed({ record })) await readAgain(record.id, isOpen);
  }

  return {
    state,
    subscribe,
    showNew,
    showRecord: async id => void (await show(() => readRecord(id))),
    send,
    correct,
    change,
    settle,
    generate,
    skip,
    close,
    follow,
  };
}
