import {
  type BriefMode,
  FILLED_IN,
  type ImagePromptPreview,
  type ImagePromptSettings,
  type LocalForm,
  type LocalPromptJob,
} from '../../contract/images/image-prompt-form.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import type { Ask } from '../kit/actions/index.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { oneAtATime } from '../kit/one-at-a-time.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { type Leaving, saveAndLeave } from '../kit/save-and-leave.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { NO_LIMIT, READ_LIMIT, SAVE_LIMIT, type TimeLimit } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';
import { isTypingTaken } from '../kit/unsaved-texts.ts';
import type { Outcome } from '../plan/open-product/index.ts';
import { openProduct } from '../plan/open-product/open-products.ts';
import { type BriefJob, imageBriefForMode, isOwnDraft, mergeSavedBrief } from './brief-defaults.ts';
import { instruct } from './commands.ts';

/** In place of a product's id: the draft that needs no product. */
export const OWN_DRAFT = 'local';

export interface BriefState {
  /** Which images it is about. Null until the seller has said so. */
  mode: BriefMode | null;
  /** The id of the product, or `OWN_DRAFT`. */
  subject: string;
  /** The seller's own draft as it is stored. Null while a product is open. */
  draft: LocalPromptJob | null;
  /** What the seller has typed for it. */
  local: LocalForm;
  /** The brief as it is stored, or as it began. Null until it was read. */
  stored: ImagePromptSettings | null;
  /** The same with the seller's edits. Without any, it is the same object. */
  brief: ImagePromptSettings | null;
  /** Why the brief couldn't be read; empty when it could. */
  readFailure: string;
  /** What runs now, such as “正在保存”; empty when nothing does. Meanwhile, the brief can't be changed. */
  work: string;
  /** The instruction that was made of the brief as it is now. */
  preview: ShownPreview | null;
  /** How the last action has ended. */
  outcome: BriefOutcome | null;
}

export interface ShownPreview extends ImagePromptPreview {
  /** The state of the product from which it was made. */
  product: string;
}

export interface BriefOutcome extends Outcome {
  /** Where the seller finds what was exported. */
  paths?: string[];
}

/**
 * What the seller writes down for somebody else who draws images. Nothing here throws, unless it says so: the state tells what
 * has failed.
 */
export interface OpenBrief extends Followed<BriefState>, Leaving {
  /** Opens the brief for these images. */
  choose(mode: BriefMode): Promise<void>;
  /** Saves the brief, and lets the seller choose other images. */
  back(): Promise<void>;
  /** Saves the brief, and opens the one of another product. */
  select(subject: string): Promise<void>;
  read(): Promise<void>;
  /** Begins another draft without a product. */
  startDraft(): Promise<void>;
  change(part: Partial<ImagePromptSettings>): void;
  changeLocal(part: Partial<LocalForm>): void;
  save(): Promise<void>;
  /** Makes the instruction. True when there is one. */
  preview(): Promise<boolean>;
  copy(): Promise<void>;
  exportDocument(): Promise<void>;
  exportFolder(): Promise<void>;
  /** Lets the seller add files to their own draft. */
  attach(): Promise<void>;
}

/** The key for the id of the product whose brief was open last. */
const LAST_SUBJECT = 'image-prompt.selected';
/** All files of the product are read. */
const PREVIEW_LIMIT = { ...READ_LIMIT, limitMs: 120_000 } satisfies TimeLimit;
/** They are copied, too. */
const EXPORT_LIMIT = {
  limitMs: 600_000,
  unanswered: '软件没有回应，资料包可能不完整。请再导出一次。',
} satisfies TimeLimit;

const SAVING = '正在保存';
const NO_LOCAL: LocalForm = { name: '', sku_text: '' };
const NOTHING_OPEN = {
  draft: null,
  local: NO_LOCAL,
  stored: null,
  brief: null,
  readFailure: '',
  work: '',
  preview: null,
  outcome: null,
} satisfies Partial<BriefState>;

/** `ask` answers true when the seller agrees. */
export function createOpenBrief(ask: Ask): OpenBrief {
  const { state, subscribe, change } = followedState<BriefState>({
    ...NOTHING_OPEN,
    mode: null,
    // The first time, it is the product on which the seller works. Otherwise they would type again what it says.
    subject: readStored(LAST_SUBJECT) || readStored(SELECTED_PLAN) || OWN_DRAFT,
  });
  /** What is opened next doesn't wait for a save of the one before, and takes nothing from its answer. */
  const openings = onlyNewest();
  let isOpen = openings.begin();
  let inTurn = oneAtATime();
  /** The brief as it would begin now, from what is known of the product. */
  let filled: ImagePromptSettings | null = null;

  /** One action at a time. Answers undefined when it has failed. */
  async function run<T>(work: string, action: () => Promise<T>): Promise<T | undefined> {
    if (state().work || !isTypingTaken()) return undefined;
    change({ work });
    return runNext(work, action);
  }

  /** The same, but it waits until the one before has ended. */
  function runNext<T>(work: string, action: () => Promise<T>): Promise<T | undefined> {
    const isStillOpen = isOpen;
    return inTurn(async () => {
      if (!isStillOpen()) return undefined;
      change({ work, outcome: null });
      try {
        return await action();
      } catch (failure) {
        const text = userErrorText(failure);
        if (isStillOpen()) change({ outcome: { kind: leavesDoubt(text) ? 'warning' : 'error', text } });
        return undefined;
      } finally {
        if (isStillOpen()) change({ work: '' });
      }
    });
  }

  /** The answer about the open brief. Fails when another one was opened meanwhile, so that nothing follows from it. */
  async function answerOf<T>(answer: Promise<T>): Promise<T> {
    const isStillOpen = isOpen;
    const content = await answer;
    if (!isStillOpen()) throw new Error('制作要求已经关闭');
    return content;
  }

  async function read(fresh = false): Promise<void> {
    const { mode, subject } = state();
    isOpen = openings.begin();
    inTurn = oneAtATime();
    const isNewest = isOpen;
    change(NOTHING_OPEN);
    if (!mode) return;
    try {
      const job =
        subject === OWN_DRAFT
          ? await instruct({ action: 'local_load', fresh }, READ_LIMIT)
          : await readProduct(subject);
      const { modes, shared, notice } = await instruct({ action: 'load', id: job.id }, READ_LIMIT);
      if (!isNewest()) return;
      // The first brief of another kind begins with the colours of the main images.
      const saved = modes[mode] ?? { color: modes.main?.color ?? '' };
      const brief = imageBriefForMode(job, mode, mergeSavedBrief(saved, shared, mode));
      filled = imageBriefForMode(job, mode);
      if (isOwnDraft(job)) change({ draft: job, local: typedIn(job) });
      const text = [isOwnDraft(job) && job.notice, notice].filter(Boolean).join('；');
      change({ stored: brief, brief, outcome: text ? { kind: 'warning', text } : null });
    } catch (failure) {
      if (isNewest()) change({ readFailure: userErrorText(failure) });
    }
  }

  async function show(part: Pick<BriefState, 'mode'> | Pick<BriefState, 'subject'>): Promise<void> {
    change(part);
    await read();
  }

  function edit(part: Partial<Pick<BriefState, 'brief' | 'local'>>): void {
    const before = state();
    if (!before.brief) return;
    const brief = keepEqual(before.stored, part.brief ?? before.brief);
    const local = keepEqual(before.local, part.local ?? before.local);
    if (keepEqual(before.brief, brief) === before.brief && local === before.local) return;
    change({ brief, local, preview: null, outcome: null });
  }

  /** What every action on the brief tells the host. */
  function shownBrief() {
    const { mode, subject, draft, local, brief } = state();
    if (!mode || !brief) throw new Error('制作要求还没有读取，请稍候');
    return {
      id: draft?.id ?? subject,
      mode,
      settings: brief,
      filled_in: FILLED_IN.filter(key => brief[key] === filled?.[key]),
      ...(draft && { local, local_revision: draft.revision }),
    };
  }

  /** Saves the brief with one of the two actions that do so. */
  async function send<A extends 'draft' | 'preview'>(action: A, limit: TimeLimit) {
    const { brief, local, draft } = state();
    try {
      const answer = await answerOf(instruct<'draft' | 'preview'>({ action, ...shownBrief() }, limit));
      change({ stored: brief });
      if (answer.local_job) takeDraft(answer.local_job, local);
      return answer;
    } catch (failure) {
      if (!draft || state().draft !== draft || !(await hasArrived(draft))) throw failure;
      return send(action, limit);
    }
  }

  /**
   * Whether an earlier save was stored, or files were added, although the answer was lost. Then the next save has to name the
   * newer revision.
   */
  async function hasArrived(draft: LocalPromptJob): Promise<boolean> {
    const stored = await answerOf(instruct({ action: 'local_load' }, READ_LIMIT).catch(() => null));
    if (stored?.id !== draft.id || stored.revision <= draft.revision) return false;
    change({ draft: stored });
    return true;
  }

  /** Nothing that was typed meanwhile is lost. */
  function takeDraft(draft: LocalPromptJob, sent: LocalForm): void {
    change({ draft, ...(state().local === sent && { local: typedIn(draft) }) });
  }

  async function save(): Promise<boolean> {
    await send('draft', SAVE_LIMIT);
    return true;
  }

  /** Acts on exactly the instruction that the seller sees. */
  async function actOnPreview<T>(action: (shown: Shown) => Promise<T>): Promise<T> {
    const { preview } = state();
    // What was being typed has changed the brief only with the click.
    if (!preview) throw new Error('制作要求已经修改，请重新生成指令');
    try {
      return await answerOf(action({ ...shownBrief(), token: preview.token }));
    } catch (failure) {
      // The product has changed since. The instruction would tell something else.
      if (/(?:重新|再)(?:预览|生成)/.test(failureText(failure))) {
        change({ preview: null });
        const { subject } = state();
        if (subject !== OWN_DRAFT) await openProduct(subject).read();
      }
      throw failure;
    }
  }
  type Shown = ReturnType<typeof shownBrief> & { token: string };

  async function copy(): Promise<void> {
    const { prompt = '', characters = 0 } = state().preview ?? {};
    await actOnPreview(shown => instruct({ action: 'validate', ...shown }, PREVIEW_LIMIT));
    await navigator.clipboard.writeText(prompt);
    const copied = await navigator.clipboard.readText();
    if (copied.replace(/\r\n?/g, '\n') !== prompt)
      throw new Error('复制的内容和指令不一致，请再复制一次，或直接导出资料包');
    const text = `已复制并回读核对 ${characters} 字符，与预览一致；使用时需一并提供导出的关联资料。`;
    change({ outcome: { kind: 'success', text } });
  }

  const leaving = saveAndLeave(ask, {
    hasEdits: () => hasEdits(state()),
    save: () => runNext(SAVING, save),
    drop() {
      const { stored, draft } = state();
      change({ brief: stored, local: draft ? typedIn(draft) : NO_LOCAL, outcome: null });
    },
    question: {
      title: '离开并放弃修改？',
      content: '制作要求没有保存成功。',
      okText: '放弃修改',
      cancelText: '返回',
      danger: true,
    },
    busyReason() {
      const { work } = state();
      return work && `${work}，请稍候`;
    },
  });

  return {
    state,
    subscribe,
    choose: mode => show({ mode }),
    async back() {
      if (await leaving.mayLeave()) await show({ mode: null });
    },
    async select(subject) {
      if (!(await leaving.mayLeave())) return;
      writeStored(LAST_SUBJECT, subject);
      await show({ subject });
    },
    read: () => read(),
    async startDraft() {
      const agreed = await ask({
        title: '新建草稿？',
        content: '现在的草稿会留在这台电脑上，但不再显示。',
        okText: '新建草稿',
        cancelText: '返回',
      });
      if (agreed && (await leaving.mayLeave())) await read(true);
    },
    change(part) {
      const { brief } = state();
      if (brief) edit({ brief: { ...brief, ...part } });
    },
    changeLocal: part => edit({ local: { ...state().local, ...part } }),
    async save() {
      if (await run(SAVING, save)) change({ outcome: { kind: 'success', text: '制作要求已保存' } });
    },
    async preview() {
      const isMade = await run('正在生成指令', async () => {
        const { subject } = state();
        // The instruction is made of the product as it is stored now.
        if (subject !== OWN_DRAFT) await openProduct(subject).read();
        const preview = (await send('preview', PREVIEW_LIMIT)) as ImagePromptPreview;
        change({ preview: { ...preview, product: productState(subject) } });
        return true;
      });
      return isMade === true;
    },
    async copy() {
      await run('正在复制', copy);
    },
    async exportDocument() {
      await run('正在导出文档', async () => {
        // The dialog stays open for as long as the seller wants.
        const answer = await actOnPreview(shown => instruct({ action: 'docx', ...shown }, NO_LIMIT));
        if ('cancelled' in answer) return;
        const { path, materials_path } = answer;
        const text = '文档已导出，请连同资料文件夹一起发送：';
        change({ outcome: { kind: 'success', text, paths: [path, materials_path] } });
      });
    },
    async exportFolder() {
      await run('正在导出资料包', async () => {
        const { path } = await actOnPreview(shown => instruct({ action: 'export', ...shown }, EXPORT_LIMIT));
        const text = '资料包已导出。把这个位置粘贴到文件夹的地址栏即可打开，请整个压缩后发送：';
        change({ outcome: { kind: 'success', text, paths: [path] } });
      });
    },
    async attach() {
      await run('正在添加照片与资料', async () => {
        if (hasEdits(state())) await save();
        const { draft, local } = state();
        if (!draft) return;
        const { job } = await answerOf(instruct({ action: 'local_attach', id: draft.id }, NO_LIMIT));
        if (job.revision !== draft.revision) change({ preview: null });
        takeDraft(job, local);
      });
    },
    ...leaving,
    end() {
      if (hasEdits(state())) save().catch(() => {});
    },
  };
}

function hasEdits({ stored, brief, draft, local }: BriefState): boolean {
  return brief !== stored || (draft !== null && !isStoredIn(draft, local));
}

/** The state of a product, for an instruction that was made of it. A draft changes only here. */
export function productState(subject: string): string {
  if (subject === OWN_DRAFT) return '';
  const { job } = openProduct(subject).state();
  return `${job?.revision} ${job?.preparation.revision}`;
}

function typedIn({ preparation, sku_text }: LocalPromptJob): LocalForm {
  return { name: preparation.name, sku_text };
}

/** Blanks around a text aren't stored. */
function isStoredIn(draft: LocalPromptJob, { name, sku_text }: LocalForm): boolean {
  return draft.preparation.name === name.trim() && draft.sku_text === sku_text.trim();
}

async function readProduct(id: string): Promise<BriefJob> {
  const product = openProduct(id);
  await product.read();
  const { job, readFailure } = product.state();
  if (!job || readFailure) throw new Error(readFailure);
  return job;
}
