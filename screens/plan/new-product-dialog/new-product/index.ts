import { message } from 'antd';
import type { PlanStart, TemplatePreview } from '../../../../contract/products/plan-start.ts';
import { leavesDoubt } from '../../../../contract/unclear-failures.ts';
import type { Ask } from '../../../kit/actions/index.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { type Followed, followedState } from '../../../kit/followed-state.ts';
import type { Guarded } from '../../../kit/keep-window-open.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { onlyNewest } from '../../../kit/only-newest.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../../kit/task-handoff.ts';
import { NO_LIMIT, READ_LIMIT, SERVICE_READ_LIMIT, STEP_LIMIT } from '../../../kit/time-limit.ts';
import { failureText } from '../../../kit/ui-report.ts';
import { fireWindowEvent, type PlanIntake } from '../../../kit/window-events.ts';
import { firstPage } from '../../first-and-next-page.ts';
import { generatePlan, hasPlan, PLAN_INSTRUCTION, PLAN_PLACE } from '../../generate-plan.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { openProduct } from '../../open-product/open-products.ts';
import { givenRows, type IntakeSkuRow, referenceRows, templateRows } from '../new-product-skus.ts';
import {
  createIntakePhotos,
  type IntakePhotos,
  type TemplatePhoto,
  templatePhotos,
} from '../photos/index.ts';
import { readAttachmentFile } from '../read-file.ts';
import { isTable, sortFiles, templateRefusal } from '../template-or-photo.ts';
import { missingParts } from './missing-parts.ts';
import { type NewProductState, NOTHING_ENTERED, type Place } from './state.ts';

export { missingParts } from './missing-parts.ts';
export type { NewProductState } from './state.ts';

/** What the seller enters in the dialog. */
type Entry = Partial<Pick<NewProductState, 'name' | 'materials' | 'link' | 'imageStart' | 'origin'>>;

/**
 * A product while the seller describes it, until it exists and has its first plan. Nothing here throws: the state tells
 * what has failed.
 */
export interface NewProduct extends Followed<NewProductState>, Guarded {
  photos: IntakePhotos;
  /** Shows the dialog for a new product. Asks first when another one would be lost. */
  open(intake?: PlanIntake): Promise<void>;
  /** Asks first when something would be lost. A plan that is being generated goes on. */
  close(): Promise<void>;
  enter(entry: Entry): void;
  /** Reads the page behind the link, unless the seller changes the link meanwhile. */
  readReference(): Promise<void>;
  downloadTemplate(): Promise<void>;
  /** For a seller without a template: closes the dialog, and begins a listing, for which photos are enough. */
  goWithoutTemplate(navigate: Navigate): Promise<void>;
  /**
   * Takes the filled template, photos, or both together. A table takes the place of an earlier template, also when it can't
   * be used.
   */
  bring(files: readonly File[], chosenAs?: 'photos'): Promise<void>;
  /** Creates the product and has its plan generated. After a failure, it does only what is missing. */
  create(navigate: Navigate): Promise<void>;
  /** Waits no longer for a plan that can't be stopped, and shows the product without it. */
  leaveGeneration(navigate: Navigate): Promise<void>;
}

const IN_DOUBT = '软件没有回应，结果未知：商品可能已经创建。请再试一次，不会重复创建。';

const DROP_INPUT = {
  title: '放弃这个新商品？',
  content: '刚才填写的内容和添加的照片不会保留。',
  okText: '放弃',
  cancelText: '继续填写',
  danger: true,
};

const GO_WITHOUT_TEMPLATE = {
  title: '不用模板，去“商品填写”？',
  content: '在那里选照片，填标题、规格和价格。这里的文字和照片不会带过去。',
  okText: '去商品填写',
  cancelText: '留在这里',
};

/** A creation that has failed may have left a product with a part of its content. */
const DROP_TRIED = {
  ...DROP_INPUT,
  content: '“商品方案”里可能已经有这个商品，录入前请先核对。刚才填写的内容和添加的照片不会保留。',
};

/** `ask` answers true when the seller agrees. */
export function createNewProduct(ask: Ask): NewProduct {
  const { state, subscribe, change } = followedState<NewProductState>({ open: false, ...NOTHING_ENTERED });
  const openings = onlyNewest();
  const reads = onlyNewest();
  /** The host reads one page at a time, also when nobody waits for it any more. */
  let lastRead: Promise<unknown> = Promise.resolve();
  /** Says whether the dialog is still open for the same product. */
  let isCurrent = openings.begin();
  let request_id = '';
  let given: IntakeSkuRow[] = [];
  /** What the assistant's records were when the dialog opened. */
  let epoch: string | undefined;
  /** What was sent to create the product, as long as nobody knows whether that has worked. */
  let sent: PlanStart | undefined;
  /** The creation of this product was tried. */
  let isTried = false;

  const photos = createIntakePhotos(() => {
    const { name, materials, skus, templatePhotos, busy, template, unread, reference, isReading } = state();
    const isArriving =
      busy === 'checking' || (unread !== null && !reference) || (isReading && template === null);
    return { request_id, name, materials, skus, templatePhotos, isArriving };
  });

  async function open(intake: PlanIntake = {}): Promise<void> {
    if (state().busy || (hasUnsavedEdits() && !(await mayLeave()))) return;
    isCurrent = openings.begin();
    request_id = crypto.randomUUID();
    sent = undefined;
    isTried = false;
    given = givenRows(intake.skus ?? []);
    const { name = '', content: materials = '' } = intake;
    change({ ...NOTHING_ENTERED, open: true, name, materials, skus: given });
    photos.open(intake.attachments);
    await Promise.all([readEpoch(), !name && readSelectedName(isCurrent)]);
  }

  async function readEpoch(): Promise<void> {
    epoch = undefined;
    // Without it, the assistant still remembers the product.
    const records = invokeInBackground('agent.records', { action: 'list' }, READ_LIMIT);
    ({ epoch } = await records.catch(() => ({ epoch: undefined })));
  }

  /** The seller may want a product like the one that they have worked on. */
  async function readSelectedName(isWanted: () => boolean): Promise<void> {
    const id = readStored(SELECTED_PLAN);
    if (!id) return;
    const product = await invokeInBackground('sop.get', { id }, READ_LIMIT).catch(() => null);
    const name = product?.preparation?.name;
    if (!name || !isWanted() || state().name !== '' || state().nameFrom !== 'opening') return;
    change({ name, nameFrom: 'selected' });
  }

  function hasUnsavedEdits(): boolean {
    const { open, product, name, nameFrom, materials, link, template } = state();
    if (!open || product) return false;
    const typed = [nameFrom === 'seller' && name, materials, link].some(Boolean);
    return typed || template !== null || photos.state().photos.length > 0;
  }

  async function mayLeave(): Promise<boolean> {
    return !hasUnsavedEdits() || ask(isTried ? DROP_TRIED : DROP_INPUT);
  }

  function hide(): void {
    openings.dropOpen();
    reads.dropOpen();
    photos.close();
    change({ open: false, busy: null, isReading: false });
  }

  /**
   * Runs one piece of work at a time, as long as the dialog is open. What it finds doesn't count when it was closed
   * meanwhile.
   */
  async function run(
    busy: NewProductState['busy'],
    place: Place,
    work: (isWanted: () => boolean) => Promise<void>,
  ): Promise<void> {
    if (state().busy || !state().open) return;
    const isWanted = isCurrent;
    change({ busy, failures: { ...state().failures, [place]: '' } });
    try {
      await work(isWanted);
    } catch (failure) {
      if (isWanted()) fail(place, userErrorText(failure));
    }
    if (isWanted()) change({ busy: null });
  }

  /** Without a reason, nothing has failed there any more. */
  function fail(place: Place, reason: string): void {
    if (state().failures[place] === reason) return;
    change({ failures: { ...state().failures, [place]: reason } });
  }

  function setRows(skus: IntakeSkuRow[], templatePhotos: TemplatePhoto[] = []): void {
    change({ skus, templatePhotos });
    photos.factsChanged();
  }

  /** Another link is that of another product. */
  function dropReference(): void {
    const { template, reference, isReading } = state();
    reads.dropOpen();
    fail('reference', '');
    change({ reference: null, isReading: false });
    if (reference && !template) setRows(given);
    else if (isReading) photos.factsChanged();
  }

  async function readReference(): Promise<void> {
    const { link: url, isReading, open } = state();
    if (isReading || !open || url.trim() === '') return;
    const isWanted = reads.begin();
    fail('reference', '');
    change({ reference: null, isReading: true });
    await lastRead.catch(() => {});
    if (!isWanted()) return;
    const read = invokeInBackground('sop.product_reference_preview', { url }, NO_LIMIT);
    lastRead = read;
    try {
      const reference = await read;
      if (!isWanted()) return;
      change({ reference, isReading: false });
      const { specifications, title } = reference.reference;
      // The seller's own SKUs count more.
      if (!state().template) setRows(referenceRows(specifications, title));
    } catch (failure) {
      if (!isWanted()) return;
      change({ isReading: false });
      fail('reference', userErrorText(failure));
      photos.factsChanged();
    }
  }

  /** The seller chooses the place in a dialog of the host. */
  async function downloadTemplate(): Promise<void> {
    fail('template', '');
    try {
      const wish = { format: 'xlsx' } as const;
      const saved = await invokeInBackground('sop.product_template_download', wish, NO_LIMIT);
      if ('path' in saved) change({ downloadedTo: saved.path });
    } catch (failure) {
      fail('template', userErrorText(failure));
    }
  }

  async function bring(files: readonly File[], chosenAs?: 'photos'): Promise<void> {
    const { templates, photos: images } = sortFiles(files, chosenAs);
    // Photos that come with a template are recognised after it was read.
    const reading = templates.length > 0 && readTemplate(templates);
    await Promise.all([reading, photos.add(images)]);
  }

  async function readTemplate(files: readonly File[]): Promise<void> {
    const { busy, open } = state();
    if (!open) return;
    if (busy) return fail('template', `正在处理，请稍后再放入“${files[0]?.name}”。`);
    const refusal = templateRefusal(files);
    change({ unread: null, ...(refusal && files.some(isTable) && { template: null }) });
    fail('template', refusal);
    if (refusal) return;
    const file = files[0] as File;
    await run('checking', 'template', async isWanted => {
      const template = await previewTemplate(file).catch(failure => {
        // The prices of an earlier one may be older than those that the seller wanted to bring.
        const isUnanswered = failureText(failure) === SERVICE_READ_LIMIT.unanswered;
        if (isWanted()) change({ template: null, unread: file, isUnanswered });
        throw failure;
      });
      if (!isWanted()) return;
      const { name: known, nameFrom } = state();
      const isTyped = nameFrom === 'seller' && known.trim() !== '';
      // The name of an earlier template is that of another product.
      const isNamed = template.name !== '' || nameFrom === 'template';
      change({ template, ...(isNamed && !isTyped && { name: template.name, nameFrom: 'template' }) });
      if (template.valid)
        change({ skus: templateRows(template.skus), templatePhotos: templatePhotos(template) });
    });
    photos.factsChanged();
  }

  async function create(navigate: Navigate): Promise<void> {
    const { busy, product: known } = state();
    const isReady = missingParts(state()).length === 0 && photos.state().waitsFor === '';
    if (busy || !(known || isReady)) return;
    const product = known ?? (await start());
    if (product) await generate(product, navigate);
  }

  /** Undefined when it has failed. Sent twice, it is still one product. */
  async function start(): Promise<OpenProduct | undefined> {
    change({ busy: 'creating' });
    fail('creation', '');
    isTried = true;
    try {
      sent ??= order();
      const { id } = await invokeInBackground('sop.plan_start', sent, {
        ...STEP_LIMIT,
        unanswered: IN_DOUBT,
      });
      writeStored(SELECTED_PLAN, id);
      const product = openProduct(id);
      change({ product });
      fireWindowEvent('plan-list-changed');
      return product;
    } catch (failure) {
      const inDoubt = leavesDoubt(failureText(failure));
      if (!inDoubt) sent = undefined;
      change({ busy: null, inDoubt });
      fail('creation', inDoubt ? IN_DOUBT : `商品没有创建成功：${userErrorText(failure)}`);
      return undefined;
    }
  }

  function order(): PlanStart {
    const { name, materials, template, reference, imageStart, origin } = state();
    return {
      request_id,
      name: name.trim(),
      template_token: template?.token,
      reference_token: reference?.token,
      reference_strategy: 'optimized',
      materials,
      content: PLAN_INSTRUCTION,
      product_plan_mode: true,
      unified_image_system: true,
      image_content_version: 2,
      image_system_version: 2,
      image_plan_start: imageStart,
      ...photos.forCreation(),
      ...(origin && { origin_product_id: origin.product_id, origin_plan_id: origin.image_plan_id }),
    };
  }

  async function generate(product: OpenProduct, navigate: Navigate): Promise<void> {
    const isWanted = isCurrent;
    change({ busy: 'generating' });
    await product.read();
    remember(product);
    const { readFailure } = product.state();
    if (!readFailure && !isPlanned(product)) await generatePlan(product);
    // The host tells what is missing only once it has the category. The page says why a save has failed.
    await product.saveEdits().catch(() => {});
    if (isWanted()) change({ busy: null });
    else tellInPassing(product);
    if (!isPlanned(product)) return;

    remember(product);
    fireWindowEvent('plan-list-changed');
    if (!isWanted()) return;
    hide();
    const { job } = product.state();
    await navigate(job ? firstPage(job) : 'plan-basic');
  }

  /** The assistant can then name the product. When that fails, the seller misses nothing. */
  function remember({ id, state }: OpenProduct): void {
    const name = state().job?.preparation.name ?? '';
    invokeInBackground('agent.records', { action: 'reference', id, name, epoch }).catch(() => {});
  }

  async function close(): Promise<void> {
    if (state().busy !== 'creating' && (await mayLeave())) hide();
  }

  return {
    state,
    subscribe,
    photos,
    open,
    close,
    enter(entry) {
      change({ ...entry, ...(entry.name !== undefined && { nameFrom: 'seller' }) });
      if (entry.link !== undefined) dropReference();
      fail('creation', '');
    },
    readReference,
    downloadTemplate,
    async goWithoutTemplate(navigate) {
      const question = isTried ? DROP_TRIED : GO_WITHOUT_TEMPLATE;
      if (state().busy === 'creating' || (hasUnsavedEdits() && !(await ask(question)))) return;
      hide();
      // The page would show the listing that was open last.
      writeStored(SELECTED_DRAFT, null);
      await navigate('builder');
    },
    bring,
    create,
    async leaveGeneration(navigate) {
      state().product?.leaveWork();
      hide();
      await navigate('plan-basic');
    },
    hasUnsavedEdits,
    mayLeave,
    end() {},
  };
}

async function previewTemplate(file: File): Promise<TemplatePreview> {
  const { name, data } = await readAttachmentFile(file).catch(() => {
    // The page can't read a file any more that was saved anew after it was chosen.
    throw new Error('文件刚刚改过或移走了，请重新选择');
  });
  return invokeInBackground('sop.product_template_preview', { name, data }, SERVICE_READ_LIMIT);
}

/** The seller has closed the dialog and does something else. */
function tellInPassing(product: OpenProduct): void {
  const { job, outcomes } = product.state();
  const name = job?.preparation.name ?? '';
  if (isPlanned(product)) void message.success(`“${name}”的商品方案已生成`);
  else if (outcomes[PLAN_PLACE]?.kind !== 'success')
    void message.warning(`“${name}”的商品方案没有生成，请到“商品方案”查看`);
}

function isPlanned({ state }: OpenProduct): boolean {
  const { job } = state();
  return job !== null && hasPlan(job);
}
