import type { PreviewPatch, SourcingPreview } from '../../contract/sourcing-preview.ts';
import type { ListedRecord, SourcingRecord } from '../../contract/sourcing-records.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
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
  /** The decision that is being carried out. */
  deciding: 'generate' | 'skip' | null;
  /** Why the last step has failed; empty when it hasn't. */
  failure: string;
}

export type OfferRecord = Omit<SourcingRecord, 'payload'> &
  Partial<Pick<ListedRecord, 'generation_stage' | 'prepare_error_phase'>>;

/** Nothing here throws: the state tells what has failed. */
export interface OpenOffer extends Followed<OpenOfferState> {
  /** Shows an offer that was just read. Answers false while another one is open: then it has to wait. */
  showNew(record_id: string): Promise<boolean>;
  /** Shows an offer that was decided on. */
  showRecord(id: string): Promise<void>;
  /** Answers whether the change was taken. Changes may follow each other without waiting. */
  change(patch: PreviewPatch): Promise<boolean>;
  /** Has a plan generated. The offer closes, unless the seller wants to look at an earlier plan first. */
  generate(): Promise<void>;
  skip(): Promise<void>;
  /** Nobody can decide on a new offer later, so closing it skips it. Any other stays as it is. */
  close(): Promise<void>;
}

/** Once its run has begun, an offer is only shown. */
export function isClosed({ record }: Pick<OpenOfferState, 'record'>): boolean {
  return record !== null && ['preparing', 'generating', 'generated'].includes(record.status);
}

const NONE: OpenOfferState = { preview: null, record: null, saving: 0, deciding: null, failure: '' };

/** `changed` is called when the list of offers has to be read again. */
export function createOpenOffer(changed: () => void): OpenOffer {
  const { state, subscribe, change: set } = followedState<OpenOfferState>(NONE);
  const openings = onlyNewest();
  let isOpen = openings.begin();
  /** Changes are numbered. The answer to one has all that were sent before. */
  let sent = 0;
  let taken = 0;
  let lastChange: Promise<unknown> = Promise.resolve();

  async function show(read: () => Promise<Pick<OpenOfferState, 'preview' | 'record'>>): Promise<void> {
    const isWanted = openings.begin();
    isOpen = isWanted;
    set(NONE);
    const found = await read();
    if (isWanted()) set(found);
  }

  async function showNew(record_id: string): Promise<boolean> {
    if (state().preview) return state().preview?.record_id === record_id;
    await show(async () => ({
      preview: await invokeInBackground('sourcing1688.preview', { record_id }, READ_LIMIT),
      record: null,
    }));
    return true;
  }

  async function readRecord(id: string): Promise<Pick<OpenOfferState, 'preview' | 'record'>> {
    const { payload, ...record } = await invokeInBackground('sourcing1688.record_get', { id }, READ_LIMIT);
    if (!payload.skus) throw new Error(record.failure_reason);
    const { generation_stage, prepare_error_phase } = payload;
    return { preview: payload, record: { ...record, generation_stage, prepare_error_phase } };
  }

  function change(patch: PreviewPatch): Promise<boolean> {
    const isWanted = isOpen;
    const { preview } = state();
    if (!preview) return Promise.resolve(false);
    sent += 1;
    const number = sent;
    set({ saving: state().saving + 1, failure: '' });
    const { record_id } = preview;
    const answer = invokeInBackground(
      'sourcing1688.preview_update',
      { record_id, preview: patch },
      SAVE_LIMIT,
    );
    const done = answer.then(
      next => {
        if (isWanted() && number > taken) {
          taken = number;
          set({ preview: next });
        }
        return true;
      },
      failure => {
        if (isWanted()) set({ failure: userErrorText(failure) });
        return false;
      },
    );
    lastChange = Promise.all([lastChange, done]);
    return done.finally(() => {
      if (isWanted()) set({ saving: state().saving - 1 });
    });
  }

  /** Decides on the offer after all changes have arrived. A change that was refused has to be settled first. */
  async function decide(
    deciding: OpenOfferState['deciding'],
    carryOut: (record_id: string) => Promise<boolean>,
  ): Promise<void> {
    const { preview, deciding: before } = state();
    if (!preview || before) return;
    const isWanted = isOpen;
    set({ deciding });
    await lastChange;
    try {
      if (state().failure && deciding === 'generate') return;
      const isDone = await carryOut(preview.record_id);
      if (isWanted() && isDone) hide();
    } catch (failure) {
      if (isWanted()) set({ failure: userErrorText(failure) });
    } finally {
      if (isWanted()) set({ deciding: null });
      changed();
    }
  }

  function hide(): void {
    openings.dropOpen();
    set(NONE);
  }

  const generate = () =>
    decide('generate', async record_id => {
      const isDoubtful = state().record?.status === 'needs_review';
      const answer = await invokeInBackground(
        'sourcing1688.generate',
        { record_id, ...(isDoubtful && { queue_action: 'retry' as const }) },
        // The host may ask the seller first.
        isDoubtful ? NO_LIMIT : STEP_LIMIT,
      );
      return !answer.needs_review;
    });
  const skip = () =>
    decide('skip', async record_id => {
      await invokeInBackground('sourcing1688.skip', { record_id }, STEP_LIMIT);
      return true;
    });

  return {
    state,
    subscribe,
    showNew: record_id =>
      showNew(record_id).catch(failure => {
        set({ failure: userErrorText(failure) });
        return false;
      }),
    showRecord: id => show(() => readRecord(id)).catch(failure => set({ failure: userErrorText(failure) })),
    change,
    generate,
    skip,
    async close() {
      if (!state().record) return skip();
      await lastChange;
      hide();
      changed();
    },
  };
}
