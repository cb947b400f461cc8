import type { Payload } from '../../../contract/commands/index.ts';
import type { AnswerTo, ProductAction } from '../../../contract/commands/on-products.ts';
import type {
  MissingInput,
  OneclickBudget,
  OneclickImage,
  OneclickSet,
  OneclickSlot,
} from '../../../contract/images/oneclick-set.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import type { SetIdentity, SetView, SetWish } from '../../../images/oneclick/index.ts';
import { inputDigest, type OneclickInput } from '../../../images/oneclick/product-input.ts';
import { readUnchanged } from '../../../platform/digest.ts';
import { isBelow } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import { cachedThumbnail } from '../../../platform/thumbnails.ts';
import { createTurns } from '../../../platform/turns.ts';
import { viewProduct } from '../product-view.ts';
import {
  type Action,
  change,
  look,
  type ProductActions,
  type Services,
  type Step,
  type Work,
} from '../work.ts';
import { acceptSelection } from './adoption.ts';
import { type OneclickProduct, oneclickInput } from './input.ts';
import { oneclickMissingInputs } from './missing-inputs.ts';

interface SetAnswer {
  ok: true;
  set: OneclickSet;
}

type SetAction = Exclude<Extract<ProductAction, `oneclick_${string}`>, `oneclick_intake_${string}`>;

const SET_ID = /^[\w-]{1,100}$/;

/** What a client is shown before there is a set. */
const NO_SET: Omit<OneclickSet, keyof OneclickBudget | 'missing'> = {
  status: 'not_started',
  stage_text: '资料确认后即可生成',
  slots: [],
  spent_cny: 0,
  reserved_cny: 0,
  unclear_cny: 0,
};

/** Commands for the same set come one after the other. Planning takes minutes, so they don't keep others from the product. */
const inTurn = createTurns();

/**
 * What the seller can do with the main images that are made with one click. Whatever has happened to the product since, the
 * seller can look at a paid run and stop it at once.
 */
export const oneclickActions = {
  oneclick_status: showSet,
  oneclick_pause: stopSet('pause'),
  oneclick_cancel: stopSet('cancel'),
  oneclick_prepare: commandSet('prepare'),
  oneclick_confirm_copy: commandSet('confirm_copy'),
  oneclick_run: commandSet('run'),
  oneclick_select: commandSet('select'),
  oneclick_redo: commandSet('redo'),
  oneclick_local_edit: commandSet('local_edit'),
  oneclick_select_version: commandSet('select_version'),
  oneclick_accept: queued(change(acceptSet, 'editable')),
} satisfies Pick<ProductActions, SetAction>;

async function showSet(services: Services, id: string, body: Payload): Promise<AnswerTo<'oneclick_status'>> {
  const { root, oneclick } = services;
  const identity = setIdentity(id, body);
  if (!(await oneclick.has(identity))) {
    const missing = oneclickMissingInputs(await readProduct(services, id, {}));
    return { ok: true, set: { ...NO_SET, ...(await oneclick.budget()), missing } };
  }
  const set = await oneclick.status(identity);
  const { preview_slot_id } = body;
  if (preview_slot_id === undefined) return answer(services, id, set);
  return {
    ok: true,
    original: await readOriginal(
      root,
      set.slots.find(slot => slot.id === preview_slot_id),
    ),
  };
}

function stopSet(operation: 'pause' | 'cancel'): Action<SetAnswer> {
  return async (services, id, body) =>
    answer(services, id, await services.oneclick.dispatch(operation, setIdentity(id, body), body));
}

function commandSet(operation: string): Action<SetAnswer> {
  const command: Step<SetAnswer> = async (work, services) => {
    const { wish, input } = completeWish(work, services);
    const value = operation === 'prepare' ? input : work.body;
    return answer(services, work.job.id, await services.oneclick.dispatch(operation, wish, value));
  };
  return queued(look(command, 'editable'));
}

function queued<Answer>(action: Action<Answer>): Action<Answer> {
  return (services, id, body) => inTurn(id, () => action(services, id, body));
}

/** Puts the selected images into the listing. */
async function acceptSet(work: Work, services: Services): Promise<SetAnswer & { job: ProductView }> {
  const { oneclick } = services;
  const { job, body } = work;
  const isWantedAnyway = body.despite_changes === true;
  const { wish } = isWantedAnyway ? wishOf(work, services) : completeWish(work, services);
  const { input_digest, ...unbound } = wish;
  const selected = await oneclick.dispatch('accept', isWantedAnyway ? unbound : wish, body);
  await acceptSelection(work, services, selected, input_digest);
  const accepted = await oneclick.status({ ...wish, set_id: selected.set_id });
  return { ...(await answer(services, job.id, accepted)), job: await viewProduct(services, job) };
}

function setIdentity(id: string, { id: named = id, job_id = id, set_id }: Payload): SetIdentity {
  if (named !== id || job_id !== id) throw refuse('这套图片不是这个商品的，请重新打开这个商品');
  if (set_id === undefined) return { job_id: id };
  if (typeof set_id !== 'string' || !SET_ID.test(set_id)) throw refuse('图片任务编号无效', 400);
  return { job_id: id, set_id };
}

interface Wanted {
  wish: SetWish & { input_digest: string };
  input: OneclickInput;
  missing: MissingInput[];
}

/** What the seller wants, and what the set is made from. Fails while something is missing. */
function completeWish(work: Work, services: Services): Wanted {
  const wanted = wishOf(work, services);
  const labels = wanted.missing.map(({ label }) => label);
  if (labels.length > 0) throw refuse(`请先补齐资料，再做一键主图：${labels.join('、')}`);
  return wanted;
}

function wishOf({ job, draft, body }: Work, { root, oneclick }: Services): Wanted {
  const identity = setIdentity(job.id, body);
  const product = oneclickInput(root, job, draft);
  const { budget_cny, sample_requested, sample_only } = body;
  const wantsSample = sample_requested === true || sample_only === true;
  const input = oneclick.input(product);
  const wish = { ...identity, budget_cny, sample_requested: wantsSample, input_digest: inputDigest(input) };
  return { wish, input, missing: oneclickMissingInputs(product) };
}

/**
 * The set as the seller sees it. It can be looked at and stopped even when the product can't be read. And whoever follows the
 * work doesn't wait for the product: it only matters for what the seller does next.
 */
async function answer(services: Services, id: string, set: SetView): Promise<SetAnswer> {
  const compared = set.working ? {} : await compareWithProduct(services, id, set).catch(() => ({}));
  const slots = set.slots.map(async (slot): Promise<OneclickSlot> => {
    const versions = await Promise.all((slot.versions ?? []).map(withPreview));
    return { ...(await withPreview(slot)), versions };
  });
  return { ok: true, set: { ...set, ...compared, slots: await Promise.all(slots) } };
}

async function compareWithProduct(
  services: Services,
  id: string,
  { input_digest }: SetView,
): Promise<Required<Pick<OneclickSet, 'missing' | 'input_changed'>>> {
  const { oneclick } = services;
  const product = await readProduct(services, id, {});
  const input_changed = inputDigest(oneclick.input(product)) !== input_digest;
  return { missing: oneclickMissingInputs(product), input_changed };
}

/** As every other action has it: with what the seller has changed in the listing since. */
const readProduct = look<OneclickProduct, Payload>(
  async ({ job, draft }, { root }) => oneclickInput(root, job, draft),
  'own',
);

async function withPreview<Image extends OneclickImage>(image: Image): Promise<WithFields<Image, 'preview'>> {
  const { image_path, sha256 } = image;
  return { ...image, preview: image_path && sha256 ? await cachedThumbnail(image_path, sha256) : '' };
}

/** The whole image as a data URL. */
async function readOriginal(root: string, { image_path, sha256 }: OneclickImage = {}) {
  if (!image_path || !sha256) throw refuse('原图不存在');
  const bytes = await readUnchanged(image_path, sha256);
  if (!bytes) throw refuse('图片指纹已变化');
  if (!(await isBelow(root, image_path))) throw refuse('图片路径越界');
  return { data_url: `data:image/png;base64,${bytes.toString('base64')}` };
}
