import { join } from 'node:path';
import { isAccepted } from '../../contract/images/oneclick-set.ts';
import { currentDigest } from '../../platform/digest.ts';
import type { AtWork } from './at-work.ts';
import { checkEdit, editImage } from './edit-image.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { runSet } from './make-images.ts';
import { unclearAttempts } from './paid-calls.ts';
import { NOT_IN_USE } from './plan-rules.ts';
import type { PendingEdit, SetRecord, SlotRecord } from './set-record.ts';
import { isUsable, type SetView, stageOf } from './set-view.ts';
import { requireGoodCopy, withCopy } from './text-rules.ts';
import { settleCalls } from './unclear-calls.ts';

/** An image that the seller puts into the listing. */
export interface SelectedImage {
  /** Of its slot, from 1. */
  order: number;
  /** Absolute. */
  image_path: string;
  sha256: string;
}

/** What the seller sees after an operation. Only "accept" answers with the images that go into the listing. */
export type OperatedSet = SetView & { validated_selection?: SelectedImage[] };

export interface Surroundings {
  engine: Engine;
  work: AtWork;
  view(set: SetRecord): Promise<SetView>;
  /** What the seller allows a set to cost. Undefined when they haven't said it. */
  budgetOf(wanted: unknown): number | undefined;
  /** Names the channel that pays from now on. The seller may have deleted the last one. */
  choosePayer(set: SetRecord): Promise<void>;
}

type Sent = Record<string, unknown>;
type Operation = (set: SetRecord, sent: Sent) => Promise<OperatedSet>;

/** What the seller can do with a set. Only what is in `always` can be done while it is at work. */
export function operationsOn({ engine, work, view, budgetOf, choosePayer }: Surroundings) {
  const { root, sets } = engine;

  async function saved(set: SetRecord): Promise<SetView> {
    await sets.save(set);
    return view(set);
  }

  const halt =
    (cancelled: boolean): Operation =>
    async set => {
      if (isAccepted(set)) return view(set);
      Object.assign(set, { paused: true, cancelled, status: 'paused' });
      set.stage_text = stageOf(set);
      return saved(set);
    };

  const always = { pause: halt(false), cancel: halt(true) } satisfies Record<string, Operation>;

  const atRest: Record<string, Operation> = {
    async confirm_copy(set, { copy }) {
      if (!set.plan || set.attempts.some(({ kind }) => kind === 'image'))
        throw fail('开始出图后不能改写原文案');
      const slots = withCopy(set.slots, copy).map(slot => (isCorrected(slot, set) ? reopened(slot) : slot));
      requireGoodCopy(slots, set.input, engine);
      set.slots = slots;
      Object.assign(set, { copy_confirmed: true, paused: false, cancelled: false, ...NO_ERROR });
      return saved(set);
    },

    /** Makes what is open. With an unfinished change of an image, only that is finished. */
    async run(set, sent) {
      if (isAccepted(set)) return view(set);
      changeBudget(set, budgetOf(sent.budget_cny));
      if (sent.retry_rejected === true) allowRetries(set, sent.slot_id);
      // Both hold also when the run is refused.
      await sets.save(set);
      const { retry_unknown_check_attempt_id: unclear, settle_attempt_ids: shown = [unclear] } = sent;
      if (unclear !== undefined && !(await settleCalls(set, shown, engine))) return view(set);
      requireClear(set);
      const isSample = sent.sample_only === true;
      if (isSample && set.sample_done) return view(set);
      if (set.sample_requested && !isSample) {
        const isJudged = sent.sample_confirmed === true || set.sample_confirmed;
        if (!set.sample_done || !isJudged) throw fail('请先生成并确认小样尺寸', 'SAMPLE_REQUIRED');
        set.sample_confirmed = true;
        // It can go into the listing now, whatever becomes of the others.
        for (const slot of set.slots) if (slot.state === 'sample_completed') slot.state = 'checking';
      }
      if (set.plan && !set.copy_confirmed) {
        if (sent.confirm_copy !== false) throw fail('请先确认图片文案');
        requireGoodCopy(set.slots, set.input, engine);
        set.copy_confirmed = true;
      }
      await choosePayer(set);
      const { pending_local_edit: edit } = set;
      const status = edit ? EDITING : '生成中';
      Object.assign(set, { status, stage_text: '', paused: false, cancelled: false, ...NO_ERROR });
      void work.begin(set, () => (edit ? editImage(set, edit, engine) : runSet(set, isSample, engine)));
      return saved(set);
    },

    async select(set, { slot_id, selected }) {
      slotOf(set, slot_id).selected = selected === true;
      return saved(set);
    },

    /** The next run makes the image again. Its versions stay. */
    async redo(set, { slot_id }) {
      requireClear(set);
      requireNoEdit(set);
      const slot = wholeSlotOf(set, slot_id);
      if (!isUsable(slot)) throw fail('这张图片还没有做好，不用重做');
      const { generation } = slot;
      Object.assign(slot, {
        generation: generation + 1,
        state: 'planned',
        selected: true,
        review_warning: '',
      });
      Object.assign(slot, { image_path: '', sha256: '', active_version_id: null });
      Object.assign(set, { paused: true, ...NO_ERROR });
      return saved(set);
    },

    async local_edit(set, sent) {
      requireClear(set);
      const slot = wholeSlotOf(set, sent.slot_id);
      const edit = await checkEdit(set, slot, sent, engine);
      requireNoEdit(set, edit);
      await choosePayer(set);
      set.status = EDITING;
      let failure: unknown;
      const change = () =>
        editImage(set, edit, engine).catch(error => {
          failure = error;
          // Else there is nothing to finish, and the seller learns the reason where they wanted the change.
          if (set.pending_local_edit) throw error;
        });
      await work.begin(set, change);
      if (failure) throw failure;
      return view(set);
    },

    async select_version(set, { slot_id, version_id }) {
      const slot = wholeSlotOf(set, slot_id);
      const version = slot.versions.find(known => known.version_id === version_id);
      if (!version) throw fail('找不到图片版本');
      const { image_path, sha256 } = version;
      if ((await currentDigest(join(root, image_path))) !== sha256) throw fail('选中版本图片已变化');
      const current = { active_version_id: version_id, image_path, sha256 };
      Object.assign(slot, { ...current, selected: true, state: 'completed' });
      const isWhole = set.slots.every(({ state }) => state === 'completed' || state === 'blocked');
      // Nothing is left to be done of what had stopped.
      if (isWhole && !set.pending_local_edit) Object.assign(set, NO_ERROR);
      return saved(set);
    },

    /** Changes nothing. The images are checked that go into the listing. */
    async accept(set, { selected_slot_ids }) {
      const chosen = set.slots.filter(slot => slot.selected && isUsable(slot));
      if (chosen.length === 0) throw fail('还没有选中做好的图片');
      const ids = chosen.map(({ id }) => id);
      const shown = new Set(Array.isArray(selected_slot_ids) ? selected_slot_ids : ids);
      if (shown.size !== ids.length || !ids.every(id => shown.has(id)))
        throw fail('选中的图片有变化，请核对后再放进商品');
      const validated_selection = chosen.map(({ order, image_path, sha256 }) => {
        return { order, image_path: join(root, image_path), sha256 };
      });
      for (const { order, image_path, sha256 } of validated_selection)
        if ((await currentDigest(image_path)) !== sha256)
          throw fail(`第 ${order} 张图片的文件被改动或删除了，请重做这张`);
      return { ...(await view(set)), validated_selection };
    },
  };

  return (operation: string, set: SetRecord, sent: Sent): ReturnType<Operation> => {
    if (Object.hasOwn(always, operation)) return always[operation as keyof typeof always](set, sent);
    const act = Object.hasOwn(atRest, operation) ? atRest[operation] : undefined;
    if (!act) throw fail('图片操作不支持');
    if (work.has(set.set_id))
      throw fail(set.status === EDITING ? '局部修改正在处理，请稍候' : '图片正在处理，请先暂停后操作');
    if (isAccepted(set) && !['run', 'accept'].includes(operation)) throw fail('这套主图已回填');
    return act(set, sent);
  };
}

/** A set that is at work has this status only while a single image is changed. The seller can't stop that. */
const EDITING = '等你确认';
const NO_ERROR = { error: undefined, error_code: undefined };

/** Nothing new is asked for as long as nobody knows whether something was paid. */
function requireClear(set: SetRecord): void {
  if (unclearAttempts(set).length > 0)
    throw fail('有请求结果未知，可能已经扣费，请先处理', 'UNKNOWN_OUTCOME');
}

/** A paid change of an image is finished before another one begins. */
function requireNoEdit({ pending_local_edit: pending }: SetRecord, wanted?: PendingEdit): void {
  if (pending && pending.request_id !== wanted?.request_id)
    throw fail('上次的局部修改还没有做完，请先点“重试”', 'UNKNOWN_OUTCOME');
}

/** Fails as long as a paid image isn't among the slot's versions yet: it would be lost if the slot went on without it. */
function wholeSlotOf(set: SetRecord, slot_id: unknown): SlotRecord {
  const slot = slotOf(set, slot_id);
  const { id, order, generation, versions } = slot;
  const isWaiting = set.attempts.some(
    ({ kind, key, state }) =>
      kind === 'image' &&
      (state === 'submitting' || state === 'completed') &&
      key.startsWith(`${id}-${generation}-`) &&
      !versions.some(({ version_id }) => version_id === key),
  );
  if (isWaiting && slot.state !== 'completed')
    throw fail(`第 ${order} 张有图片已经付费，还没有取回，请先继续制作`);
  return slot;
}

function changeBudget(set: SetRecord, budget_cny: number | undefined): void {
  if (budget_cny === undefined || budget_cny === set.budget_cny) return;
  const { budget_cny: from, budget_history = [] } = set;
  const change = { from, to: budget_cny, at: new Date().toISOString(), source: 'seller' } as const;
  Object.assign(set, { budget_cny, budget_history: [...budget_history, change] });
}

/** What a service has refused has cost nothing, so it may be asked once more. */
function allowRetries({ attempts }: SetRecord, slot_id: unknown): void {
  for (const attempt of attempts) {
    const isMeant = slot_id === undefined || attempt.key.startsWith(`${slot_id}-`);
    if (attempt.state === 'rejected' && isMeant) attempt.retry_authorized = true;
  }
}

function slotOf(set: SetRecord, slot_id: unknown): SlotRecord {
  const slot = set.slots.find(({ id }) => id === slot_id);
  if (!slot) throw fail('找不到这张图片');
  return slot;
}

/** Only its texts have kept this image from being made, and now the seller has changed them. */
function isCorrected({ id, state, title, subtitle }: SlotRecord, { slots, plan }: SetRecord): boolean {
  const isSame = slots.some(slot => slot.id === id && slot.title === title && slot.subtitle === subtitle);
  const issues = plan?.plan_issues.filter(({ slot_id, reason }) => slot_id === id && reason !== NOT_IN_USE);
  return state === 'blocked' && !isSame && issues?.length === 0;
}

function reopened(slot: SlotRecord): SlotRecord {
  return { ...slot, state: 'planned', selected: true, blocking_reason: undefined };
}
