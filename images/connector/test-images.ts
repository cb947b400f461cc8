/*
 * Builds the surroundings in which tests run the image connector. `orderImages` prepares a product
 * and its order, `openMaking` adds a channel with a key and a seller who answers, and
 * `openConnector` creates the connector from them. `openOrderedImages` starts the image service
 * before all that. What is kept lies under the project root, so a connector opened later, even in
 * another process, works on the same files. The helpers take the connector as a parameter for the
 * same reason.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import sharp from 'sharp';
import type { CommandType, Payload } from '../../contract/commands/index.ts';
import type { ImageProfile } from '../../contract/images/channels.ts';
import type { RejectedSlot, Settlement, Unsettled } from '../../contract/images/decisions.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../contract/images/making.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import type { DraftEdit } from '../../contract/images/plan-draft.ts';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import { ORDERED_IMAGE_TYPES, type ProductPlan } from '../../contract/products/plan.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { ARK } from '../../contract/service-addresses.ts';
import type { Between, openService } from '../../host/sop-api/test-service.ts';
import { type Desktop, openDesktop } from '../../platform/desktop/index.ts';
import type { Question } from '../../platform/desktop/page-messages.ts';
import { nativeImage } from '../../platform/images.ts';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import { openImageService } from '../../tests/setup/image-service.ts';
import { requestFolder } from '../../workbench/preparation/files/job-files.ts';
import { openProposal } from '../../workbench/preparation/plan-stage/test-plan.ts';
import { openChannels } from '../channels/index.ts';
import { createProduction } from '../providers/multi-link-image-provider/index.ts';
import type { ImageTransport } from '../providers/transport.ts';
import type { ConnectorOptions, SellerDialogs } from './connector-options.ts';
import { create, type ImageConnector } from './index.ts';

/**
 * `openMaking` stores the channel and its key under this id, and each order names it.
 */
const CHANNEL = 'own';
/** What templates draw. */
const FACTS = Object.entries({ 商品名称: '折叠收纳箱', 用途: '收纳换季衣物', 材质: '牛津布' }).map(
  ([field, value]): ProductFact => ({ id: field, field, value, source: '商家填写', status: 'confirmed' }),
);

// Runs on import, so it is in place before `openMaking` stores a key.
encryptWithoutPowerShell();

/**
 * Only `route` and `invoke` have to be given. `openConnector` has a default for the dialogs and
 * for drawing.
 */
interface Surroundings
  extends Partial<SellerDialogs & Pick<ConnectorOptions, 'hasOtherMainImages'>>,
    Pick<ConnectorOptions, 'simulated'> {
  route: ConnectorOptions['service']['route'];
  invoke(type: CommandType, payload: Payload): Promise<unknown>;
  draw?: ConnectorOptions['draw'];
  request?: ImageTransport;
}

/** The connector with the files of a project. */
export function openConnector(
  root: string,
  { route, invoke, draw = refuseDrawing, request, ...dialogs }: Surroundings,
): ImageConnector {
  const place = placeIn(root);
  const channels = openChannels(place);
  return create({
    ...place,
    version: '1.0.0',
    channels,
    provider: createProduction({ ...place, channels, request, imageDecoder: nativeImage }),
    service: { route },
    invoke: invoke as ConnectorOptions['invoke'],
    folderOf: (job, request) => requestFolder(root, job, request),
    // These defaults are a seller who turns things down: the answer is 0, where the seller of
    // `openMaking` agrees with 1, and file dialogs end without a file. They have to stay above
    // `...dialogs`, whose entries replace them.
    hasOtherMainImages: async () => false,
    ask: async () => 0,
    chooseFiles: async () => null,
    chooseSaveTarget: async () => null,
    ...dialogs,
    draw,
  });
}

async function refuseDrawing(): Promise<never> {
  throw new Error('This test has no browser to draw with');
}

/** Starts a browser when something has to be drawn. */
function drawingPages(t: Pick<TestContext, 'after'>): ConnectorOptions['draw'] {
  let desktop: Desktop | undefined;
  const profile = mkdtempSync(join(tmpdir(), 'vendara-'));
  // The browser must be closed before its profile can be removed, and the retries allow for files
  // that it releases late. The folder exists even if nothing was drawn, so it is removed in either
  // case.
  t.after(async () => {
    await desktop?.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  return drawing => {
    // The first drawing opens the browser, and later ones share it.
    desktop ??= openDesktop({ profile, title: 'Vendara', background: '#fff' });
    return desktop.draw(drawing);
  };
}

/**
 * `openMaking` and `openConnector` each open the channels by themselves. They find the same ones
 * only because both get their place from here.
 */
function placeIn(root: string) {
  return { root, state: join(root, 'runtime') };
}

/** A product whose images are ordered, with the services that make and check them. */
export async function openOrderedImages(t: TestContext, between?: Between) {
  // The service runs before anything is ordered, and its closing is registered at once, so it is
  // closed even when ordering fails.
  const images = await openImageService();
  t.after(() => images.close());
  return { ...(await orderImages(t, { between })), images };
}

/** The seller's channel, and the connector as each start of the program opens it. The seller agrees to everything. */
export async function openMaking(
  t: Pick<TestContext, 'after'>,
  { root, service, invoke }: Pick<Awaited<ReturnType<typeof openService>>, 'root' | 'service' | 'invoke'>,
  channel: Partial<ImageProfile> = {},
) {
  const channels = openChannels(placeIn(root));
  // `channel` can replace any of these fields, but its id should stay: the key and the orders go
  // by `CHANNEL`.
  await channels.change(async () => [
    {
      id: CHANNEL,
      name: '我的火山方舟',
      protocol: 'ark_seedream_5_flash',
      price_note: '约 0.25 元/张',
      base_url: ARK.address,
      model: ARK.imagesModel,
      ...channel,
    },
  ]);
  await channels.storeKey(CHANNEL, 'key');
  const questions: Question[] = [];
  const draw = drawingPages(t);
  /** How they answer questions, the file that they choose, and whether they have made main images with one click. */
  const seller = { answer: async (): Promise<number> => 1, file: null as string | null, hasOneclick: false };
  // Can be called repeatedly, as after a restart. All connectors share `questions` and `seller`,
  // and the callbacks look at `seller` only when they are called, so a test can change an answer
  // or a file while a connector is open.
  const open = (simulated = false) =>
    openConnector(root, {
      simulated,
      route: (method, path, body) => service.route(method, path, body as never),
      invoke: invoke as never,
      ask(question) {
        questions.push(question);
        return seller.answer();
      },
      // The same file is offered for opening and as the target for saving. `bringAnswer` needs
      // that, since it imports the file that it has exported.
      chooseFiles: async () => (seller.file ? [seller.file] : null),
      chooseSaveTarget: async () => seller.file,
      hasOtherMainImages: async () => seller.hasOneclick,
      draw,
    });

  /** Runs a plan until it stops. */
  async function finish(
    suites: ReturnType<typeof open>,
    plan: ConnectorPlanView,
    rejected_slots: RejectedSlot[] = [],
  ) {
    const { id: plan_id, approval_digest } = plan;
    // `run` returns while images are still being made, so the outcome has to come from `stopped`.
    await suites.run({ plan_id, approval_digest, rejected_slots });
    return suites.stopped(plan_id);
  }

  /** Settles the first open call of a plan in the first way that is possible. */
  async function settle(suites: ReturnType<typeof open>, plan: ConnectorPlanView) {
    // An open call belongs to a slot or to the plan itself. Without such a slot, `slot_id` stays
    // undefined and the call is taken from the plan. If the plan has none either, the next line
    // throws, so call this only when something is open.
    const slot = withParts(plan.slots).find(({ unsettled }) => unsettled);
    const { call_id, settlements } = (slot ?? plan).unsettled as Unsettled;
    const settlement = settlements[0] as Settlement;
    return suites.settle({ plan_id: plan.id, slot_id: slot?.id, call_id, settlement });
  }

  /** Exports what is known of an image's lost request, fills in the service's answer, and imports it. */
  async function bringAnswer(
    suites: ReturnType<typeof open>,
    { id: plan_id }: ConnectorPlanView,
    { id: slot_id, width, height }: ConnectorSlotView,
    filledIn: object = {},
  ) {
    const file = join(root, 'answer.json');
    seller.file = file;
    await suites.exportRecovery({ plan_id, slot_id });
    // The picture has exactly the size of the planned image, so it can stand for what the service
    // would have returned.
    const picture = sharp({ create: { width, height, channels: 3, background: '#888' } });
    const b64_json = (await picture.png().toBuffer()).toString('base64');
    const record = { ...JSON.parse(readFileSync(file, 'utf8')), response: { data: [{ b64_json }] } };
    // The file begins with a byte order mark, which `JSON.parse` doesn't accept, so the import has
    // to cope with it. `filledIn` comes last and can therefore replace any field, even the
    // response, to try a wrong answer.
    writeFileSync(file, `\uFEFF${JSON.stringify({ ...record, evidence: '客服已核对编号', ...filledIn })}`);
    return suites.recoverResponse({ plan_id, slot_id });
  }
  /** What a connector in another process asks of this one. */
  const answers = { route: service.route, invoke: invoke as never, draw };
  return { channels, questions, seller, open, finish, settle, bringAnswer, answers };
}

/** The same without the service that makes images. `photos` are further ones of the product. `drawn`: templates draw the images. */
export async function orderImages(
  t: Pick<TestContext, 'after'>,
  { between, photos = [], drawn = false }: { between?: Between; photos?: string[]; drawn?: boolean } = {},
) {
  const product = await openProposal(t as TestContext, {}, between, photos);
  const { root, id, act, read, store, adoptImages, finishImages } = product;
  // Without `between`, the identity function leaves `invoke` as it is. The wrapped one then takes
  // the place of the product's own in `openMaking`, so the connector's commands go through
  // `between`.
  const invoke = (between ?? (invoke => invoke as never))(product.invoke) as typeof product.invoke;
  const making = await openMaking(t, { ...product, invoke });

  /** Plans the images of the product as it is now, and orders them. */
  async function order(changes: ProductPlan = {}, patch?: DraftEdit) {
    const execution_policy = {
      ai_image_generation: true,
      image_profile_id: CHANNEL,
      image_types: ORDERED_IMAGE_TYPES,
    };
    await finishImages({ drawn, patch });
    // Read only after `finishImages`, so that the changes are laid over the plan as it is by then.
    const { operation_plan } = (await read()).preparation;
    const proposed = { ...operation_plan?.proposed, ...changes };
    if (changes.style_profiles) await store({ operation_plan: { ...operation_plan, proposed } });
    await adoptImages({ execution_policy });
    // The request gets its id here. Together with the product and the channel it makes up the wish
    // that `plan` takes.
    const { image_request_id } = await act<{ image_request_id: string }>('image_prepare');
    return { id, request_id: image_request_id, profile_id: CHANNEL };
  }
  // The facts must be there before the first order, which plans the images from them.
  if (drawn) await store({ facts: [...((await read()).preparation.facts ?? []), ...FACTS] });
  const wish = await order();

  /** Orders the images anew, with this number of SKUs. The same photo shows all of them. */
  async function orderSkus(count: number) {
    const { form, preparation } = await product.read();
    // The SKUs are copies of the first one that differ in id, code and value: a count of 2 gives
    // s1, A1-1, 颜色1 and s2, A1-2, 颜色2.
    const skus = Array.from({ length: count }, (_, place) => ({
      ...(form.skus?.[0] as DraftSku),
      id: `s${place + 1}`,
      code: `A1-${place + 1}`,
      value1: `颜色${place + 1}`,
    }));
    // Saved before the photos are classified, because those refer to the new SKU ids.
    await act('save', { form: { ...form, skus } });
    // Only the second photo is tied to SKUs, and to all of them: with 3 SKUs it carries s1, s2 and
    // s3. The product therefore needs at least two photos.
    const photos = preparation.attachments?.map(({ id }, place) => ({
      attachment_id: id,
      role: 'product_primary',
      sku_ids: place === 1 ? skus.map(({ id }) => id) : [],
    }));
    await act('source_images_reclassify', { images: photos });
    return order();
  }

  // This is the folder of the first order. An order made later under another request id has a
  // folder of its own.
  const folder = requestFolder(root, id, wish.request_id);
  return { ...product, ...making, folder, order, orderSkus, wish };
}
