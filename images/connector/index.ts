import type { PayloadOf, ResultOf } from '../../contract/commands/index.ts';
import { NOTHING_PAID } from '../../contract/images/costs.ts';
import type { ConnectorPlanView } from '../../contract/images/making.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { Question } from '../../platform/desktop/page-messages.ts';
import type { KnownDigests } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { runningWork } from '../../platform/running-work.ts';
import { createTurns } from '../../platform/turns.ts';
import { imageRights } from '../plans/sop-image-license-registry/index.ts';
import { type Acceptance, acceptImages, noteDelivery } from './accept-images.ts';
import type { Connector, ConnectorOptions } from './connector-options.ts';
import { createImagePlan, type PlanWish } from './create-plan.ts';
import { beginLabelReview, type LabelWish, writeAuxiliaryLabels } from './decisions/ai-labels.ts';
import { exportRecovery, type RecoveryWish, recoverResponse } from './decisions/recovery-file.ts';
import { replaceImage } from './decisions/replace-image.ts';
import { type SettleWish, settleCall } from './decisions/settle-call.ts';
import { executePlan } from './make-all-images.ts';
import { approveRun, type RunWish } from './may-begin.ts';
import { sourceImageDiagnostics } from './photo-diagnostics.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { diagnosticsView, planView } from './plan-view.ts';
import { tellProduct } from './product-progress.ts';
import { recoverPlan } from './recover-plan.ts';
import { checkReferences } from './reference-check.ts';
import { confirmReferenceRights, type RightsConfirmation, type RightsRegistry } from './rights-binding.ts';
import { type ImagePlans, openPlans } from './stored-plans.ts';

type StatusQuestion = PayloadOf<'sop.image_status'>;
type Status = ResultOf<'sop.image_status'>;

/** Makes the planned images of listings. The seller agrees to each run, and each image is paid once. */
export interface ImageConnector {
  plan(wish: PlanWish): Promise<ConnectorPlanView>;
  /** Waits until the seller has answered, and then works on in the background. */
  run(wish: RunWish): Promise<ConnectorPlanView>;
  status(question: StatusQuestion): Promise<Status>;
  /** The image that is under way is still finished. */
  pause(id: unknown): Promise<ConnectorPlanView>;
  /** Puts the finished images into the listing. */
  accept(wish: Acceptance): Promise<ProductView>;
  /** Whether the images would still fit the product. It changes nothing. */
  checkReferences(plan_id: unknown): Promise<ResultOf<'sop.image_reference_check'>>;
  /** Waits until the seller has answered. */
  settle(wish: SettleWish): Promise<ConnectorPlanView>;
  /** Marks SKU images as made with AI. */
  label(wish: LabelWish): Promise<ConnectorPlanView>;
  /** Begins to check the marked images in the background. */
  reviewLabels(plan_id: string): Promise<ConnectorPlanView>;
  /** Saves what the service's people need to find a request. */
  exportRecovery(wish: RecoveryWish): Promise<{ exported: true } | null>;
  /** Takes their answer. */
  recoverResponse(wish: RecoveryWish): Promise<ConnectorPlanView | null>;
  confirmRights(wish: RightsConfirmation): Promise<ConnectorPlanView>;
  rights: RightsRegistry;
  /** After a start: finds out what has become of the plans that the last end of the program has cut off. Sends nothing. */
  recover(): Promise<void>;
  /** The plan, as soon as nobody works on it any more. */
  stopped(id: string): Promise<ConnectorPlanView>;
  /** The number of plans that are worked on. */
  underWay(): number;
  /** Lets all plans stop after the image that is under way. `resume` lets the next ones begin again. */
  pauseAll(): { resume(): void };
  close(): Promise<void>;
}

const BEING_ASKED = '该图片请求正在等待确认或执行，请勿重复开始';

export function create(options: ConnectorOptions): ImageConnector {
  const registry = imageRights(options.root);
  const known: KnownDigests = new Map();
  const running = runningWork();
  /** The orders whose seller is being asked. */
  const asking = new Set<string>();
  /** By plan. */
  const accepting = new Map<string, Promise<ProductView>>();
  const inTurn = createTurns();
  let opening: Promise<ImagePlans> | undefined;

  /** A damaged file keeps only the images from being made, and the seller can put it right. */
  async function open(): Promise<Connector> {
    opening ??= openPlans(options.state);
    const plans = await opening.catch(error => {
      opening = undefined;
      throw error;
    });
    return { ...options, ask, plans, registry, known, isClosing: running.isClosing };
  }

  /** All questions here are about money. Those of a simulation begin with the word that nothing is paid. */
  function ask(question: Question): Promise<number> {
    const { detail } = question;
    return options.ask(options.simulated ? { ...question, detail: `${NOTHING_PAID}\n${detail}` } : question);
  }

  /** What has become of a plan that was cut off, for example by the end of the program, finds out whoever sees it first. */
  async function found(connector: Connector, id: unknown) {
    const plan = connector.plans.read(id);
    if (running.has(plan.id) || asking.has(plan.request_id)) return plan;
    return inTurn(plan.id, async () => {
      const before = connector.plans.read(id);
      // As long as the product can't be read, the plan is shown as it is.
      if (before.receipt) return noteDelivery(before, connector).catch(() => before);
      const after = await recoverPlan(before, connector);
      // Its product still says what was known before.
      if (after !== before) void tellProduct(connector, after);
      return after;
    });
  }

  async function view(connector: Connector, id: unknown, thumbnails = true): Promise<ConnectorPlanView> {
    return planView(await found(connector, id), connector, { thumbnails });
  }

  /** Shows a plan as somebody has left it. The product learns it as well. */
  async function viewChanged(plan: ConnectorPlan): Promise<ConnectorPlanView> {
    const connector = await open();
    void tellProduct(connector, plan);
    return view(connector, plan.id);
  }

  function begin(id: string, connector: Connector): void {
    // When it can't be stored how it has ended, whoever looks at it next finds it out.
    void running.begin(id, () => executePlan(id, connector));
  }

  async function run(wish: RunWish): Promise<ConnectorPlanView> {
    if (wish.local_replacement !== undefined) return replace(wish);
    const connector = await open();
    const { request_id, state } = await found(connector, wish.plan_id);
    // One that has just stopped still tells the product so, and that can take a while.
    if (state !== 'working') await running.ended(wish.plan_id);
    if (running.has(wish.plan_id)) return view(connector, wish.plan_id);
    if (asking.has(request_id)) throw refuse(BEING_ASKED);
    asking.add(request_id);
    try {
      const { plan, begins, cancelled, notice } = await approveRun(wish, connector);
      if (begins) begin(plan.id, connector);
      return {
        ...(await view(connector, plan.id)),
        ...(cancelled && { cancelled }),
        ...(notice && { notice }),
      };
    } finally {
      asking.delete(request_id);
    }
  }

  /** Nothing else begins with an order as long as somebody decides about its images. */
  async function alone<T>(plan_id: unknown, work: (connector: Connector) => Promise<T>): Promise<T> {
    const connector = await open();
    const { request_id } = await found(connector, plan_id);
    if (running.has(String(plan_id))) throw refuse('图片正在制作，请先暂停');
    if (asking.has(request_id)) throw refuse(BEING_ASKED);
    asking.add(request_id);
    try {
      return await work(connector);
    } finally {
      asking.delete(request_id);
    }
  }

  /** Answers when the new picture has been checked. */
  async function replace(wish: RunWish): Promise<ConnectorPlanView> {
    const { plan_id } = wish;
    const begins = await alone(plan_id, async connector => {
      const begins = await replaceImage(wish, connector);
      if (begins) begin(plan_id, connector);
      return begins;
    });
    await running.ended(plan_id);
    const plan = await view(await open(), plan_id);
    const { status, error } = plan.local_replacements?.at(-1) ?? {};
    if (begins && status === 'error') throw refuse(error || '图片已经替换，但是没有检查完');
    return plan;
  }

  /** Many images take a while. Whoever accepts them again meanwhile learns how it ends. */
  function accept(wish: Acceptance): Promise<ProductView> {
    const id = String(wish.plan_id);
    const begun = accepting.get(id);
    if (begun) return begun;
    const work = alone(id, connector => acceptImages(wish, connector)).finally(() => accepting.delete(id));
    accepting.set(id, work);
    return work;
  }

  async function status(question: StatusQuestion): Promise<Status> {
    const connector = await open();
    const { plans } = connector;
    const { plan_id, id, request_id, diagnostics_only }: Partial<Record<string, unknown>> = question;
    if (diagnostics_only === true) {
      const all = id === undefined ? plans.readAll() : plans.ofJob(String(id));
      if (plan_id !== undefined) return diagnosticsView(plans.read(plan_id), all);
      return all.map(plan => diagnosticsView(plan, all));
    }
    if (request_id !== undefined) return sourceImageDiagnostics(String(id), String(request_id), connector);
    if (plan_id !== undefined) return view(connector, plan_id);
    return Promise.all(plans.ofJob(String(id)).map(plan => view(connector, plan.id, false)));
  }

  return {
    async plan(wish) {
      const connector = await open();
      const { id } = await inTurn(String(wish.id), () => createImagePlan(wish, connector));
      return view(connector, id);
    },
    run,
    status,
    async pause(id) {
      const connector = await open();
      const { id: plan_id } = connector.plans.read(id);
      // A plan that has just stopped by itself doesn't wait for a pause any more.
      const wish = ({ state }: ConnectorPlan) => (state === 'working' ? { pause_requested: true } : {});
      if (running.has(plan_id)) await connector.plans.change(plan_id, wish);
      return view(connector, plan_id);
    },
    accept,
    async checkReferences(plan_id) {
      const connector = await open();
      return checkReferences(connector.plans.read(plan_id), connector);
    },
    async settle(wish) {
      const { plan, cancelled } = await alone(wish.plan_id, connector => settleCall(wish, connector));
      return cancelled ? { ...(await view(await open(), plan.id)), cancelled } : viewChanged(plan);
    },
    exportRecovery: wish => alone(wish.plan_id, connector => exportRecovery(wish, connector)),
    async recoverResponse(wish) {
      const plan = await alone(wish.plan_id, connector => recoverResponse(wish, connector));
      return plan && viewChanged(plan);
    },
    async label(wish) {
      return viewChanged(await alone(wish.plan_id, connector => writeAuxiliaryLabels(wish, connector)));
    },
    async reviewLabels(plan_id) {
      await alone(plan_id, async connector => {
        await beginLabelReview(plan_id, connector);
        begin(plan_id, connector);
      });
      return view(await open(), plan_id);
    },
    async confirmRights(wish) {
      const connector = await open();
      const { plans } = connector;
      const { id, request_id } = plans.read(wish.plan_id);
      const isBusy = running.has(id) || asking.has(request_id);
      await confirmReferenceRights(wish, { plans, registry, isBusy });
      return view(connector, id);
    },
    rights: registry,
    async recover() {
      const connector = await open();
      const cutOff = connector.plans.readAll().filter(({ state }) => state === 'working');
      for (const { id } of cutOff) await found(connector, id);
    },
    async stopped(id) {
      await running.ended(id);
      return view(await open(), id);
    },
    underWay: running.underWay,
    pauseAll: running.pauseAll,
    async close() {
      await running.close();
      await (await opening?.catch(() => undefined))?.close();
    },
  };
}
