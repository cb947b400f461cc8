import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { OneclickBudget } from '../../contract/images/oneclick-set.ts';
import { isDigest } from '../../platform/digest.ts';
import { type AtWork, atWork } from './at-work.ts';
import { config } from './config.ts';
import { ESTIMATES } from './costs.ts';
import type { Engine } from './engine.ts';
import { fail } from './failure.ts';
import { NO_COSTS, openLedger, TOTAL_CAP } from './ledger.ts';
import { primaryPhoto } from './main-photo.ts';
import { takeUpImage } from './make-images.ts';
import { followOutcome, stop } from './paid-calls.ts';
import { findPayer, type PayerOptions } from './payer.ts';
import { planSet } from './plan-set.ts';
import {
  type InputProduct,
  inputDigest,
  inputOf,
  type OneclickInput,
  requireComplete,
} from './product-input.ts';
import { type OperatedSet, operationsOn } from './seller-operations.ts';
import type { SetRecord } from './set-record.ts';
import { type SetView, shownChannel, viewSet } from './set-view.ts';
import { openSets } from './sets.ts';

export type { OperatedSet, SelectedImage } from './seller-operations.ts';
export type { SetView } from './set-view.ts';

export interface OneclickOptions extends PayerOptions, Pick<Engine, 'root' | 'production' | 'forbiddenIn'> {
  /** The folder for everything that has to do with image services. */
  state: string;
  /** Without it, no product is ever deleted. */
  isGone?: Engine['isGone'];
  /** The most that a set may cost, and all sets together. Without them, the file of settings says it. */
  budgetLimits?: { set?: number; total?: number };
}

/** Which set is meant. Without a `set_id`, it is the product's last one. */
export interface SetIdentity {
  job_id: string;
  set_id?: string;
}

/** The same with what the seller wants, and the digest of the product as it is now. */
export interface SetWish extends SetIdentity {
  budget_cny?: unknown;
  sample_requested?: boolean;
  input_digest?: string;
}

/** Makes sets of ten main images. They are kept with all that was paid for them, whatever breaks on the way. */
export interface OneclickSets extends Pick<AtWork, 'underWay' | 'pauseAll' | 'close'> {
  input(product: InputProduct): OneclickInput;
  /** Whether there is a set. */
  has(set: SetIdentity): Promise<boolean>;
  status(set: SetIdentity): Promise<SetView>;
  /**
   * `value` is the product's input for "prepare", and else what the seller has sent. "accept" changes nothing: it checks the images
   * that the seller wants, and answers with them.
   */
  dispatch(operation: string, set: SetWish, value: object): Promise<OperatedSet>;
  budget(): Promise<OneclickBudget>;
  /** The images are in the listing. From now on, the set stays as it is. */
  markAccepted(set_id: string): Promise<void>;
  /** Settles when nothing is under way for the set any more. */
  wait(set_id: string): Promise<void>;
  /**
   * After a start: finds out what has become of the requests that the last end of the program has cut off, and takes up the
   * images that are paid. Asks for nothing new.
   */
  recover(): Promise<void>;
}

export function create(options: OneclickOptions): OneclickSets {
  const { root, state, production, forbiddenIn, budgetLimits = {}, isGone = async () => false } = options;
  const { set: set_cap_cny = config.budget_cny, total: total_cap_cny = TOTAL_CAP } = budgetLimits;
  const caps = { set_cap_cny, total_cap_cny };
  const folder = join(state, 'image-oneclick');
  const ledger = openLedger(folder, total_cap_cny);

  /** The last end of the program has cut off what was under way. The sender knows what has become of each request. */
  async function putInOrder(set: SetRecord): Promise<void> {
    const { attempts, pending_local_edit: edit, status } = set;
    for (const attempt of attempts.filter(({ state }) => state !== 'completed')) {
      const { id, state } = attempt;
      // What the set knows already, the ledger may still have to learn.
      const isEnded = state === 'rejected' || state === 'unknown';
      const outcome = isEnded ? state : (await production.outcome(id)).state;
      // With a damaged ledger, the seller can still look at the set. Its next request is refused.
      await followOutcome(attempt, outcome, { ledger }).catch(() => {});
    }
    const edited = attempts.findLast(({ key }) => key === edit?.request_id);
    if (edited?.state === 'submitting' || edited?.state === 'completed')
      stop(set, `${edited.label}已经付费，但没有做完。重试不会再次付费`, 'PROVIDER_IMAGE_PENDING');
    else if (edited?.state !== 'unknown') set.pending_local_edit = undefined;
    if (status === '生成中' || status === '准备中') Object.assign(set, { paused: true, status: '等你确认' });
  }

  const sets = openSets(folder, putInOrder);
  const work = atWork(sets);
  const { isClosing } = work;
  const engine: Engine = {
    root,
    production,
    sets,
    ledger,
    forbiddenIn,
    isClosing,
    isGone,
    making: new Set(),
  };

  /** Without the list of channels, the seller can still look at a set. */
  const payer = async () => shownChannel(await findPayer(options).catch(() => undefined));

  async function view(set: SetRecord): Promise<SetView> {
    return viewSet(set, { isWorking: work.has(set.set_id), caps, channel: await payer() }, engine);
  }

  async function choosePayer(set: Pick<SetRecord, 'channel_id'>): Promise<void> {
    const channel = await findPayer(options);
    if (!channel) throw fail('还没有可用的图片渠道，请先填写图片服务的密钥', 'IMAGE_PROFILE_MISSING');
    set.channel_id = channel.id;
  }

  function budgetOf(wanted: unknown): number | undefined {
    if (wanted === undefined || wanted === null) return undefined;
    if (typeof wanted !== 'number' || !Number.isFinite(wanted) || wanted <= 0)
      throw fail('费用上限必须是正数', 'BUDGET_LIMIT');
    if (wanted > Math.min(set_cap_cny, config.budget_cny))
      throw fail('费用上限不能超过默认任务上限', 'BUDGET_LIMIT');
    return wanted;
  }

  /** Answers when the images are planned, or when that has failed. */
  async function prepare(wish: SetWish, input: OneclickInput): Promise<SetView> {
    const { job_id } = wish;
    const budget_cny = budgetOf(wish.budget_cny);
    const known = await sets.find(job_id, wish.set_id);
    if (known) {
      requireSame(known, { job_id, input_digest: inputDigest(input) });
      if (budget_cny !== undefined && budget_cny > known.budget_cny)
        throw fail('已有图片任务不允许提高费用上限', 'BUDGET_LIMIT');
      return view(known);
    }
    const last = await sets.find(job_id);
    if (last && work.has(last.set_id)) throw fail('图片正在处理，请先暂停后操作');
    requireComplete(input);
    await primaryPhoto(input, root);

    const set = newSet(wish, input, budget_cny ?? set_cap_cny);
    await choosePayer(set);
    await sets.add(set);
    await work.begin(set, () => planSet(set, engine));
    if (last && set.error && set.error_code === 'BUDGET_LIMIT' && set.slots.length === 0) {
      // The images of the last set are paid. They stay as long as there is no money for others.
      await sets.add(last);
      throw fail(set.error, set.error_code);
    }
    return view(set);
  }

  const operate = operationsOn({ engine, work, view, budgetOf, choosePayer });

  async function find({ job_id, set_id }: SetIdentity): Promise<SetRecord> {
    const set = await sets.find(job_id, set_id);
    if (!set) throw fail('还没有一键主图，请先生成');
    requireSame(set, { job_id });
    return set;
  }

  return {
    input: product => inputOf(root, product),
    async has({ job_id, set_id }) {
      return (await sets.find(job_id, set_id)) !== undefined;
    },
    status: async identity => view(await find(identity)),
    async dispatch(operation, wish, value) {
      if (!isDigest(wish.job_id)) throw fail('商品任务身份无效');
      if (operation === 'prepare') return prepare(wish, value as OneclickInput);
      const set = await find(wish);
      requireSame(set, wish);
      return operate(operation, set, { ...value });
    },
    async budget() {
      // With a damaged ledger, the first request is refused, and the seller reads why.
      const { spent_cny, reserved_cny } = await ledger.costs().catch(() => NO_COSTS);
      const total_cny = spent_cny + reserved_cny;
      return { ...ESTIMATES, ...caps, budget_cny: set_cap_cny, total_cny, channel: await payer() };
    },
    async markAccepted(set_id) {
      const set = await sets.read(set_id);
      if (!set) throw fail('找不到这套图片');
      set.status = '已完成';
      await sets.save(set);
    },
    wait: work.ended,
    async recover() {
      for (const id of await ledger.openSets()) {
        // The seller reads what is wrong with a damaged one when they open its product.
        const set = await sets.read(id).catch(() => undefined);
        if (!set || set.status === '已完成') continue;
        for (const attempt of set.attempts.filter(({ state }) => state === 'submitting')) {
          const { state } = await production.outcome(attempt.id);
          // When that fails, the next run tells the seller.
          if (state === 'answered')
            await takeUpImage(set, attempt, () => work.has(id), engine).catch(() => {});
        }
      }
    },
    underWay: work.underWay,
    pauseAll: work.pauseAll,
    close: work.close,
  };
}

function newSet(
  { job_id, set_id = randomUUID(), sample_requested = false }: SetWish,
  input: OneclickInput,
  budget_cny: number,
): SetRecord {
  const now = new Date().toISOString();
  return {
    set_id,
    job_id,
    input,
    input_digest: inputDigest(input),
    budget_cny,
    sample_requested,
    status: '准备中',
    stage_text: '准备文案',
    slots: [],
    attempts: [],
    copy_confirmed: false,
    paused: false,
    cancelled: false,
    begun_at: now,
    created_at: now,
    updated_at: now,
  };
}

function requireSame(set: SetRecord, { job_id, input_digest }: SetWish): void {
  if (set.job_id !== job_id) throw fail('这套图片不是这个商品的，请重新打开这个商品');
  if (input_digest !== undefined && input_digest !== set.input_digest)
    throw fail('商品资料已变化，请核对原图后再开始', 'INPUT_CHANGED');
}
