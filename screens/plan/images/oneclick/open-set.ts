import type { PageCommand, PayloadOf, ResultOf } from '../../../../contract/commands/index.ts';
import { isAccepted, type OneclickCopy, type OneclickSet } from '../../../../contract/images/oneclick-set.ts';
import { leavesDoubt } from '../../../../contract/unclear-failures.ts';
import type { Ask } from '../../../kit/actions/index.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { type Followed, followedState } from '../../../kit/followed-state.ts';
import { keepEqual } from '../../../kit/keep-equal.ts';
import { onlyNewest } from '../../../kit/only-newest.ts';
import { startPolling } from '../../../kit/polling.ts';
import { NO_LIMIT, READ_LIMIT, STEP_LIMIT, type TimeLimit } from '../../../kit/time-limit.ts';
import { failureText } from '../../../kit/ui-report.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { failureOutcome } from '../../open-product/outcomes.ts';
import type { LocalEdit } from './edit/index.tsx';
import { needsPhotoFacts } from './missing-inputs.ts';
import { confirmedParams } from './photo-facts/confirmed-params.ts';
import type { IntakeValues } from './photo-facts/intake-values.ts';
import { recognizePhotos } from './recognize-photos.ts';
import { countUnlisted, isWanted, textsOn } from './set-phases.ts';
import type { Doing, SetState, TypedCopy, Wishes } from './set-state.ts';
import { SAMPLE_BUDGET } from './spending-limits.ts';

/** A product's set of one-click images while the seller works on it. Nothing here throws: the state tells what has failed. */
export interface OpenSet extends Followed<SetState> {
  /** An answer that is older than what is known already changes nothing. */
  read(): Promise<void>;
  /** Reads the set, and again while something is made. Returns the function that ends it. */
  follow(): () => void;
  open(section: 'oneclick' | 'planned'): void;
  wish(wishes: Partial<Wishes>): void;
  limit(budget: number | null): void;

  /** Plans a set, after what the photos show was recognised and confirmed. Asks before a recognition may be paid twice. */
  start(): Promise<void>;
  /** The same for a set that takes the place of another one. Asks first when that would lose images. */
  startAnother(): Promise<void>;
  recognizeAgain(): Promise<void>;
  confirmPhotos(values: IntakeValues): Promise<void>;
  /** The seller does that another time. */
  postpone(): void;

  typeCopy(slot: string, copy: TypedCopy): void;
  confirmCopy(): Promise<void>;
  /** Makes everything that isn't made yet. */
  goOn(): Promise<void>;
  /** Asks what is to become of the calls whose outcome nobody knows. After a yes, it goes on. */
  settle(): Promise<void>;
  /** Also while something else is under way. */
  stop(how: 'pause' | 'cancel'): Promise<void>;

  select(slot: string, selected: boolean): void;
  redo(slot: string): Promise<void>;
  /** Answers whether it has worked, like the next one. */
  edit(slot: string, edit: LocalEdit): Promise<boolean>;
  chooseVersion(slot: string, version: string): Promise<boolean>;
  /** Puts the wanted images into the listing. Once the product has changed, only the seller knows whether they still fit. */
  accept(): Promise<void>;
}

type SetCommand = {
  [T in PageCommand]: ResultOf<T> extends { ok: true; set: OneclickSet } ? T : never;
}[PageCommand];
type ActionOf<T> = T extends `sop.preparation_oneclick_${infer Action}` ? Action : never;
type SetAction = ActionOf<SetCommand>;
type ContentOf<A extends SetAction> = Omit<PayloadOf<`sop.preparation_oneclick_${A}`>, 'id' | 'job_id'>;

const POLL_MS = 2500;
/** The seller can't stop a set before the page knows it. */
const FIRST_POLLS_MS = 1000;

const RECOGNIZE_AGAIN = {
  title: '重新识别照片？',
  content: '上次识别的结果没有收到，可能已经扣费。\n重新识别会再次付费，已经识别好的照片除外。',
  okText: '重新识别',
  cancelText: '暂不识别',
};
/** The next attempt finds out what the listing has already. */
const ACCEPT_AGAIN = '图片可能还没有全部放进商品。请再点一次“确认并放进商品”，不会重复放入。';

/** `product` answers with the product as it is open now: it can be closed and opened again while its set stays. */
export function createOpenSet(id: string, product: () => OpenProduct, ask: Ask): OpenSet {
  const { state, subscribe, change } = followedState<SetState>({
    since: 0,
    wishes: { readTexts: true, sample: false },
    copy: {},
    choices: {},
    isConfirming: false,
  });
  const reads = onlyNewest();
  let followers = 0;
  let endPolling: (() => void) | undefined;
  /** The id of the set that takes the place of another one. It stays the same until that set is there. */
  let nextId: string | undefined;
  /** The seller's choices are sent one after the other, and everything else after them. */
  let lastChoice: Promise<void> = Promise.resolve();

  function take(answer: OneclickSet): OneclickSet {
    reads.dropOpen();
    const { set } = state();
    const isOther = answer.set_id !== set?.set_id;
    change({
      set: keepEqual(set, answer) as OneclickSet,
      readFailure: undefined,
      ...(isOther && { copy: {}, choices: {} }),
      ...(answer.budget_cny !== set?.budget_cny && { budget: undefined }),
      // Details and SKUs come next.
      ...(isAccepted(answer) && !(set && isAccepted(set)) && { opened: undefined }),
    });
    return answer;
  }

  async function read(): Promise<void> {
    const isNewest = reads.begin();
    try {
      const shown = { id, job_id: id };
      const answer = await invokeInBackground('sop.preparation_oneclick_status', shown, READ_LIMIT);
      if (isNewest() && 'set' in answer) take(answer.set);
    } catch (failure) {
      if (isNewest()) change({ readFailure: userErrorText(failure) });
    }
  }

  function followWork(): void {
    const { set, doing } = state();
    const isAtWork = set?.working === true || doing === 'planning' || doing === 'editing';
    if (followers > 0 && isAtWork) {
      const everyMs = () => (state().set?.working ? POLL_MS : FIRST_POLLS_MS);
      endPolling ??= startPolling({ everyMs, read });
    } else {
      endPolling?.();
      endPolling = undefined;
    }
  }
  subscribe(followWork);

  async function request<A extends SetAction>(
    action: A,
    content: ContentOf<A>,
    limit: TimeLimit = STEP_LIMIT,
  ): Promise<OneclickSet> {
    const { set_id } = state().set ?? {};
    const payload = { id, job_id: id, ...(set_id && { set_id }), ...content };
    const type: SetCommand = `sop.preparation_oneclick_${action}`;
    return (await invokeInBackground(type, payload as never, limit)).set;
  }

  async function send<A extends SetAction>(...asked: Parameters<typeof request<A>>): Promise<OneclickSet> {
    return take(await request(...asked));
  }

  /** Does what a click asks for, unless another one is under way. Answers whether it has worked. */
  async function carryOut(doing: Doing, steps: () => Promise<unknown>): Promise<boolean> {
    if (state().doing) return false;
    change({ doing, since: Date.now(), failure: undefined });
    try {
      await lastChoice;
      // The host compares the set with the product that is stored.
      await product().saveEdits();
      await steps();
      return true;
    } catch (failure) {
      await read();
      const { set } = state();
      const hasWorked =
        set && (doing === 'accepting' ? isAccepted(set) : doing === 'starting' && set.working);
      // Only the answer was lost.
      if (hasWorked && leavesDoubt(failureText(failure))) return true;
      change({ failure: { ...failureOutcome(failure), of: doing } });
      return false;
    } finally {
      change({ doing: undefined });
    }
  }

  async function start(): Promise<void> {
    const { set, receipt, failure } = state();
    if (!set) return;
    change({ opened: 'oneclick' });
    if (!needsPhotoFacts(set)) await plan();
    else if (failure?.of === 'recognizing') await recognizeAgain();
    else if (receipt) change({ isConfirming: true });
    else await recognize({ request_id: `oc-${id}` });
  }

  async function startAnother(): Promise<void> {
    const { set } = state();
    const left = set ? countUnlisted(set) : 0;
    const question = {
      title: '另做一套一键主图？',
      content: `现在的 ${left} 张图片还没有放进商品。\n另做以后，就不能再用它们了。`,
      okText: '另做一套',
      cancelText: '返回',
    };
    if (left === 0 || (await ask(question))) await start();
  }

  async function recognizeAgain(): Promise<void> {
    const { failure, receipt } = state();
    const { cost_cny_unknown: hasUnclearCosts, request_records = [] } = receipt?.billing ?? {};
    const isUnclear =
      failure?.kind === 'warning' ||
      hasUnclearCosts ||
      request_records.some(({ status }) => status === 'pending');
    if (isUnclear && !(await ask(RECOGNIZE_AGAIN))) return;
    await recognize({ request_id: `oc-r-${crypto.randomUUID()}`, retry: true });
  }

  async function recognize(request: { request_id: string; retry?: true }): Promise<void> {
    await carryOut('recognizing', async () => {
      const receipt = await recognizePhotos(product(), request);
      change({ receipt, isConfirming: true });
    });
  }

  async function confirmPhotos(values: IntakeValues): Promise<void> {
    const { receipt } = state();
    if (!receipt) return;
    const { source_digest, request_id } = receipt;
    const place = 'images.oneclick';
    const isConfirmed = await carryOut('confirming', async () => {
      const confirmed_params = confirmedParams(values);
      const job = await product().act(
        'sop.preparation_oneclick_intake_confirm',
        { source_digest, request_id, confirmed_params },
        { place },
      );
      if (!job) throw new Error(product().state().outcomes[place]?.text ?? '确认资料保存失败');
      change({ receipt: undefined, isConfirming: false });
      await read();
    });
    if (isConfirmed) await plan();
  }

  async function plan(): Promise<void> {
    const { set, wishes, budget = SAMPLE_BUDGET } = state();
    if (set?.set_id && (!nextId || nextId === set.set_id)) nextId = crypto.randomUUID();
    const set_id = nextId;
    const sample_only = wishes.sample;
    const isDone = await carryOut('planning', async () => {
      const planned = await send(
        'prepare',
        {
          ...(set_id && { set_id }),
          confirm_copy: wishes.readTexts,
          sample_requested: wishes.sample,
          ...(wishes.sample && budget !== null && { budget_cny: budget }),
        },
        NO_LIMIT,
      );
      const isPlanned = planned.slots.length > 0 && !planned.error && !planned.paused;
      if (isPlanned && !wishes.readTexts) await send('run', { confirm_copy: false, sample_only });
    });
    // What was refused for certain begins anew the next time.
    if (!isDone && state().failure?.kind === 'error') nextId = undefined;
  }

  async function run(content: ContentOf<'run'> = {}): Promise<void> {
    const { set, budget } = state();
    if (!set) return;
    const { sample_requested: wantsSample = false, sample_done = false } = set;
    await send('run', {
      sample_only: wantsSample && !sample_done,
      ...(wantsSample && sample_done && { sample_confirmed: true }),
      // What was refused, and surely not paid, may be sent again.
      retry_rejected: true,
      ...(budget && { budget_cny: budget }),
      ...content,
    });
  }

  async function sendChoice(slot_id: string, choice: { selected: boolean }): Promise<void> {
    try {
      await send('select', { slot_id, ...choice });
    } catch (failure) {
      await read();
      change({ failure: failureOutcome(failure) });
    }
    const { [slot_id]: last, ...others } = state().choices;
    // The seller may have changed their mind meanwhile.
    if (last === choice) change({ choices: others });
  }

  return {
    state,
    subscribe,
    read,
    follow() {
      followers += 1;
      void read();
      followWork();
      return () => {
        followers -= 1;
        followWork();
      };
    },
    open: opened => change({ opened }),
    wish: wishes => change({ wishes: { ...state().wishes, ...wishes } }),
    limit: budget => change({ budget }),

    start,
    startAnother,
    recognizeAgain,
    confirmPhotos,
    postpone: () => change({ isConfirming: false, opened: undefined }),

    typeCopy(slot, typed) {
      const { copy } = state();
      change({ copy: { ...copy, [slot]: { ...copy[slot], ...typed } } });
    },
    async confirmCopy() {
      const { set } = state();
      if (!set) return;
      const copy = set.slots.map((slot): OneclickCopy => {
        const { title, subtitle } = textsOn(slot, state());
        return { id: slot.id, title: title.trim(), subtitle: subtitle.trim() };
      });
      await carryOut('starting', async () => {
        // Shown before the run begins, the set would look as if it had stopped.
        await request('confirm_copy', { copy, confirm_copy: true });
        await run();
      });
    },
    async goOn() {
      await carryOut('starting', run);
    },
    async settle() {
      const { recovery_check: unclear } = state().set ?? {};
      if (!unclear || !(await ask(unclear.prompt))) return;
      await carryOut('starting', () =>
        run({
          retry_unknown_check_attempt_id: unclear.attempt_id,
          settle_attempt_ids: unclear.calls.map(({ attempt_id }) => attempt_id),
        }),
      );
    },
    async stop(how) {
      if (state().stopping) return;
      change({ stopping: how, failure: undefined });
      try {
        await send(how, {});
      } catch (failure) {
        await read();
        change({ failure: failureOutcome(failure) });
      } finally {
        change({ stopping: undefined });
      }
    },

    select(slot, selected) {
      const choice = { selected };
      change({ choices: { ...state().choices, [slot]: choice }, failure: undefined });
      lastChoice = lastChoice.then(() => sendChoice(slot, choice));
    },
    async redo(slot_id) {
      await carryOut('starting', async () => {
        await request('redo', { slot_id });
        await run();
      });
    },
    edit: (slot_id, edit) => carryOut('editing', () => send('local_edit', { slot_id, ...edit }, NO_LIMIT)),
    chooseVersion: (slot_id, version_id) =>
      carryOut('choosing', () => send('select_version', { slot_id, version_id })),
    async accept() {
      const seen = state();
      const wanted = seen.set?.slots.filter(slot => isWanted(slot, seen)) ?? [];
      const selected_slot_ids = wanted.map(({ id }) => id);
      await carryOut('accepting', async () => {
        const despite_changes = seen.set?.input_changed === true;
        const sent = { selected_slot_ids, ...(despite_changes && { despite_changes }) };
        // The planned images come next, and only the product tells that the main ones aren't among them any more.
        take(await request('accept', sent).finally(() => product().read()));
      });
      const { failure } = state();
      if (failure?.of === 'accepting' && failure.kind === 'warning')
        change({ failure: { ...failure, text: ACCEPT_AGAIN } });
    },
  };
}
