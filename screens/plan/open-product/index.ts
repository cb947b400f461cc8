import type { PageCommand, PayloadOf, ResultOf } from '../../../contract/commands/index.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import type { ShownProduct } from '../../../contract/products/preparation.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { type ChangeForm, patchedForm } from '../../builder/draft-editor/index.ts';
import { type Ask, activeAction } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import type { Followed } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import type { Guarded } from '../../kit/keep-window-open.ts';
import { same } from '../../kit/merge-changes.ts';
import { oneAtATime } from '../../kit/one-at-a-time.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import {
  LEAVE_LIMIT,
  NO_LIMIT,
  READ_LIMIT,
  SAVE_LIMIT,
  STEP_LIMIT,
  type TimeLimit,
  withTimeLimit,
} from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { isTypingTaken, mayLeaveTyping, settleTyping } from '../../kit/unsaved-texts.ts';
import { type Content, changesOf, contentOf, saysTheSame, withEdits } from './editable-fields.ts';
import { leaveQuestion } from './leave-question.ts';
import { failureOutcome, STOPPED } from './outcomes.ts';
import { productPlanRecordOk } from './record-shape.ts';
import { ATTRIBUTES_PLACE, saveAttributes } from './save-attributes.ts';
import {
  createFactStore,
  type LongWork,
  type Outcome,
  type PlannedJob,
  type ProductState,
  shownContent,
  type UnsavedInput,
} from './state.ts';
import { isModelWork, stopWork } from './stop-work.ts';
import { pricingAfter } from './typed-prices.ts';

export type { LongWork, Outcome, PlannedJob, ProductState, UnsavedInput } from './state.ts';

/** The commands that act on one product as its client shows it. */
export type ProductCommand = {
  [T in PageCommand]: PayloadOf<T> extends ShownProduct ? T : never;
}[PageCommand];

type WithoutShown<P> = P extends unknown ? Omit<P, keyof ShownProduct | 'plan_revision'> : never;

/** What an action sends beside the product's id and its revisions. */
export type ActionContent<T extends ProductCommand> = WithoutShown<PayloadOf<T>>;

export interface ActionOptions {
  /** Where the page shows how the action ended, such as "copy.title". */
  place: string;
  /** For work that takes long: what runs, as the seller reads it. Until it ends, nothing else can be changed. */
  work?: string;
  /** What the seller reads when it has worked. Without it, the page shows the result itself. */
  done?: string;
  /** The unsaved input that is stored with it. It is then no longer unsaved. */
  saves?: (keyof UnsavedInput)[];
  /** Whether the product has that input. When the answer is lost, a later read tells it. */
  isStored?(job: PlannedJob): boolean;
  limit?: TimeLimit;
}

/**
 * A product while the seller works on its plan. Edits are shown at once and saved one after the other, each with the
 * newest revisions. Nothing here throws, unless it says so: the state tells what has failed.
 */
export interface OpenProduct extends Followed<ProductState>, Guarded {
  readonly id: string;
  /** Reads it again. An answer that is older than what is known already changes nothing. */
  read(): Promise<void>;

  /** Changes the draft's form. */
  editForm: ChangeForm;
  /** Changes the product's own record, such as its name or its pricing. */
  editData(patch: DataPatch): void;
  /** Saves all edits. Throws when that fails. */
  saveEdits(): Promise<void>;
  /** After a failed save: drops the edits, and shows what is stored. */
  dropEdits(): Promise<void>;
  /** Keeps what the seller has typed where a button saves it. Undefined removes it. */
  keepInput(input: Partial<UnsavedInput>): void;

  /**
   * Saves all edits, and then sends a command. Its answer is undefined when one of the two has failed, and when the seller
   * hasn't waited for it.
   */
  act<T extends ProductCommand>(
    type: T,
    content: ActionContent<T>,
    options: ActionOptions,
  ): Promise<ResultOf<T> | undefined>;
  /** Asks a model to stop the work that runs. */
  stopWork(): Promise<void>;
  /** Waits no longer for work that can't be stopped. Its result appears when it comes after all. */
  leaveWork(): void;
  /** Shows how something ended that isn't an action of this object. Null removes it. */
  tell(place: string, outcome: Outcome | null): void;
}

type Data = Omit<Content, 'form'>;
/** A change of the record. When it is a function, it gets the newest record, not the one that was on screen. */
export type DataPatch = Partial<Data> | ((data: Data) => Partial<Data>);

/** How often a save is repeated when somebody else has changed the product meanwhile. */
const MOST_REPEATS = 3;

/** `ask` answers true when the seller agrees. */
export function createOpenProduct(id: string, ask: Ask): OpenProduct {
  const store = createFactStore();
  const { facts, change, state, subscribe } = store;
  const reads = onlyNewest();
  let lastRead: Promise<void> | undefined;
  /** Commands on the product are sent one after the other. */
  const inTurn = oneAtATime();
  const earlierTurns = () => inTurn(async () => {});
  let saving: Promise<void> | undefined;
  /** What was sent in saves without an answer. A read may show that it was stored. */
  let unanswered: Content[] = [];
  /** The same for actions that save what the seller has typed for them. */
  let unansweredActions: { place: string; isStored(job: PlannedJob): boolean; end(): void }[] = [];

  /** Takes over an answer. What the seller has edited since the content of `saved` is made to it again. */
  function accept(view: JobView, saved?: Content): void {
    const { stored, edited } = facts();
    const job = keepEqual(stored, productPlanRecordOk(view)) as PlannedJob;
    // A later command has been answered already.
    if (stored && isOlder(job, stored)) return;
    reads.dropOpen();
    const content = contentOf(job);
    const known = stored && contentOf(stored);
    const answered = saved ?? unanswered.findLast(sent => known && !withEdits(content, sent, known));
    if (answered) unanswered = unanswered.slice(unanswered.indexOf(answered) + 1);
    const base = answered ?? known;
    change({ stored: job, readFailure: '', edited: base && withEdits(content, edited, base) });
    const ended = unansweredActions.filter(({ isStored }) => isStored(job));
    unansweredActions = unansweredActions.filter(action => !ended.includes(action));
    for (const { place, end } of ended) {
      tell(place, null);
      end();
    }
  }

  async function read(): Promise<void> {
    const own = readOnce();
    lastRead = own;
    await own;
    // The answer of a read that has begun since counts in its place.
    if (lastRead !== own) await lastRead;
  }

  async function readOnce(): Promise<void> {
    const isNewest = reads.begin();
    try {
      const view = await invokeInBackground('sop.get', { id }, READ_LIMIT);
      if (isNewest()) accept(view);
    } catch (failure) {
      if (isNewest()) change({ readFailure: userErrorText(failure) });
    }
  }

  /** The product as its host knows it. Every command names it. */
  function shown(): ShownProduct & { plan_revision?: number } {
    const { stored } = facts();
    if (!stored) throw new Error('商品资料还没有读取，请稍候');
    const { revision, preparation } = stored;
    const plan_revision = preparation.operation_plan?.revision;
    return {
      id,
      revision,
      preparation_revision: preparation.revision,
      ...(plan_revision && { plan_revision }),
    };
  }

  function edit(patch: (content: Content) => Partial<Content>): void {
    if (!state().editable) return;
    const content = shownContent(facts());
    change({ edited: { ...content, ...patch(content) }, saveFailure: '' });
    // The save shows its own failure.
    saveEdits().catch(() => {});
  }

  function saveEdits(): Promise<void> {
    saving ??= saveAll().finally(() => {
      saving = undefined;
    });
    return saving;
  }

  async function saveAll(): Promise<void> {
    if (!facts().edited) return;
    change({ saving: true });
    try {
      while (facts().edited) await inTurn(saveOnce);
    } catch (failure) {
      change({ saveFailure: userErrorText(failure) });
      throw failure;
    } finally {
      change({ saving: false });
    }
  }

  async function saveOnce(repeats = 0): Promise<void> {
    const { stored, edited } = facts();
    if (!stored || !edited) return;
    const changes = changesOf(edited, contentOf(stored));
    if (!changes) return change({ edited: null });
    unanswered.push(edited);
    try {
      const { plan_revision, ...product } = shown();
      accept(
        await invokeInBackground('sop.preparation_save', { ...product, ...changes }, SAVE_LIMIT),
        edited,
      );
    } catch (failure) {
      const reason = failureText(failure);
      const isConflict = reason.includes(REVISION_CONFLICT);
      const inDoubt = leavesDoubt(reason);
      if (!inDoubt) unanswered = unanswered.filter(sent => sent !== edited);
      if (isConflict || inDoubt) await read();
      // Only the answer was lost.
      if (inDoubt && !unanswered.includes(edited)) return;
      if (!isConflict || repeats === MOST_REPEATS) throw failure;
      await saveOnce(repeats + 1);
    }
  }

  function tell(place: string, outcome: Outcome | null): void {
    const { [place]: _, ...others } = facts().outcomes;
    change({ outcomes: outcome ? { ...others, [place]: outcome } : others });
  }

  async function act<T extends ProductCommand>(
    type: T,
    content: ActionContent<T>,
    { place, work, done, saves = [], isStored, limit }: ActionOptions,
  ): Promise<ResultOf<T> | undefined> {
    settleTyping();
    // Long work locks the fields, so the seller couldn't correct a refused text. Work that begins by itself doesn't wait.
    if (work && activeAction() && !isTypingTaken()) return undefined;
    if (facts().work) return undefined;
    const own: LongWork | null = work
      ? { label: work, since: Date.now(), stop: isModelWork(type) ? undefined : 'impossible' }
      : null;
    tell(place, null);
    unansweredActions = unansweredActions.filter(action => action.place !== place);
    const { unsaved } = facts();
    const end = () => {
      const stored = saves.filter(key => facts().unsaved[key] === unsaved[key]);
      keepInput(Object.fromEntries(stored.map(key => [key])));
      if (done) tell(place, { kind: 'success', text: done });
    };
    try {
      const edits = saveEdits();
      // From now on, the fields are locked. The last edit is on its way already.
      if (own) change({ work: own });
      await edits;
      const send = () => sendShown(type, content, limit ?? (own ? NO_LIMIT : STEP_LIMIT));
      // Later commands don't wait for long work: the seller may go on without it.
      const answer = own ? await earlierTurns().then(send) : await inTurn(send);
      if (isView(answer)) accept(answer);
      end();
      // What would follow isn't wanted any more when the seller has gone on meanwhile.
      return own && facts().work?.since !== own.since ? undefined : answer;
    } catch (failure) {
      const action = isStored && leavesDoubt(failureText(failure)) && { place, isStored, end };
      if (action) unansweredActions.push(action);
      const outcome = await outcomeOf(failure, work);
      if (!action || unansweredActions.includes(action)) tell(place, outcome);
      return undefined;
    } finally {
      if (own && facts().work?.since === own.since) change({ work: null });
    }
  }

  /** What follows from the seller's edits, such as the planned images, may change the product just before a click. */
  async function sendShown<T extends ProductCommand>(
    type: T,
    content: ActionContent<T>,
    limit: TimeLimit,
  ): Promise<ResultOf<T>> {
    const send = () => {
      const payload = { ...content, ...shown() } as unknown as PayloadOf<T>;
      return invokeInBackground(type, ...([payload, limit] as never)) as Promise<ResultOf<T>>;
    };
    const { stored: seen } = facts();
    try {
      return await send();
    } catch (failure) {
      if (!failureText(failure).includes(REVISION_CONFLICT)) throw failure;
      await read();
      const { stored } = facts();
      if (!stored || !seen || !saysTheSame(stored, seen)) throw failure;
      return send();
    }
  }

  async function outcomeOf(failure: unknown, work?: string): Promise<Outcome> {
    if (facts().work?.stop === 'asked') return STOPPED;
    const reason = failureText(failure);
    if (reason.includes(REVISION_CONFLICT) || leavesDoubt(reason)) await read();
    return failureOutcome(failure, work);
  }

  function isView(answer: unknown): answer is JobView {
    return isRecord(answer) && answer.id === id && isRecord(answer.form) && isRecord(answer.preparation);
  }

  function keepInput(input: Partial<UnsavedInput>): void {
    const next = { ...facts().unsaved, ...input };
    const filled = Object.entries(next).filter(([, value]) => value !== undefined);
    change({ unsaved: Object.fromEntries(filled) });
  }

  function hasUnsavedEdits(): boolean {
    const isTaken = settleTyping();
    const { edited, unsaved } = facts();
    return !isTaken || edited !== null || Object.keys(unsaved).length > 0;
  }

  /** Who leaves need not press their button first. Where others have changed them meanwhile, the seller decides. */
  async function saveTypedAttributes(): Promise<void> {
    const { stored, unsaved } = facts();
    const isCurrent = unsaved.attributes && same(unsaved.attributes.before, stored?.form.attributes ?? []);
    if (isCurrent && (await saveAttributes(product))) tell(ATTRIBUTES_PLACE, null);
  }

  async function mayLeave(): Promise<boolean> {
    if (!(await mayLeaveTyping(ask))) return false;
    // A text that the seller has just left may be on its way, too.
    const saved = saveEdits().then(saveTypedAttributes).then(earlierTurns);
    const isSaved = await withTimeLimit(saved, LEAVE_LIMIT).then(
      () => true,
      () => facts().edited === null,
    );
    const { unsaved } = facts();
    if (isSaved && Object.keys(unsaved).length === 0) return true;
    const agreed = await ask(leaveQuestion(facts()));
    if (agreed) {
      change({ edited: null, unsaved: {} });
      // Why they were not saved doesn't matter any more.
      tell(ATTRIBUTES_PLACE, null);
    }
    return agreed;
  }

  const product: OpenProduct = {
    id,
    state,
    subscribe,
    read,
    editForm(patch) {
      edit(({ form, pricing }) => {
        const next: DraftForm = patchedForm(form, patch);
        const hasSource = facts().stored?.preparation.matrix !== undefined;
        return { form: next, pricing: pricingAfter(pricing, form, next, hasSource) };
      });
    },
    editData(patch) {
      edit(({ form, ...data }) => (patch instanceof Function ? patch(data) : patch));
    },
    saveEdits,
    async dropEdits() {
      change({ edited: null });
      await read();
    },
    keepInput,
    act,
    stopWork: () => stopWork(store),
    leaveWork() {
      const { work } = facts();
      if (work) change({ work: { ...work, stop: 'left' } });
      change({ work: null });
    },
    tell,
    hasUnsavedEdits,
    mayLeave,
    end() {
      saveEdits().catch(() => {});
    },
  };
  return product;
}

function isOlder(job: PlannedJob, known: PlannedJob): boolean {
  return job.revision < known.revision || job.preparation.revision < known.preparation.revision;
}
