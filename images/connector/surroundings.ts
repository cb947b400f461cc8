import type { Invoke } from '../../contract/commands/index.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { isOpenOrder, type ProductionRequest } from '../../contract/products/orders.ts';
import type { Desktop } from '../../platform/desktop/index.ts';
import { currentDigest, type KnownDigests } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import type { ImageChannels, ImagePlace } from '../channels/index.ts';
import type { Draw } from '../local/drawn-image.ts';
import type { ImageProduction } from '../providers/multi-link-image-provider/request.ts';
import type { ConnectorPlan } from './plan-record.ts';
import type { ImagePlans } from './plans.ts';
import { type RightsRegistry, requireSameRights } from './rights-binding.ts';

/** What the connector needs of the program. */
export interface ConnectorOptions extends ImagePlace, SellerDialogs {
  version: string;
  channels: Pick<ImageChannels, 'list'>;
  /** Orders single images. It pays each request once, whatever breaks on the way. */
  provider: ImageProduction;
  service: ListingJobs;
  /** Where the files of a product's order lie. */
  folderOf(job_id: string, request_id: string): string;
  /** Whether the product has finished main images that were made with one click and aren't in its listing. */
  hasOtherMainImages(job_id: string): Promise<boolean>;
  invoke: Invoke;
  draw: Draw;
  /** No image is really made, and nothing is paid. */
  simulated?: boolean;
}

/** They ask the seller in windows that no page can reach. */
export type SellerDialogs = Pick<Desktop, 'ask' | 'chooseFiles' | 'chooseSaveTarget'>;

/** The products, as their local API offers them. */
export interface ListingJobs {
  route(method: string, path: string, body?: object): Promise<unknown>;
}

/** The same with what all parts of the connector share. */
export interface Connector extends ConnectorOptions {
  plans: ImagePlans;
  registry: RightsRegistry;
  /** The digests of photos and images that were read since the start. */
  known: KnownDigests;
  /** Whether plans have to stop, because the program ends or is updated. */
  isClosing(): boolean;
}

/** A product's order for images, as it is now. */
export interface ImageOrder {
  job: JobView;
  request: ProductionRequest;
}

/** Whether a plan has to stop after what is under way: the seller wants a pause, or the program ends. */
export function isStopping(id: string, { plans, isClosing }: Connector): boolean {
  return isClosing() || plans.read(id).pause_requested === true;
}

const JOBS = '/api/v1/preparation-jobs';

export async function readJob({ service }: Pick<Connector, 'service'>, id: string): Promise<JobView> {
  return (await service.route('GET', `${JOBS}/${id}`)) as JobView;
}

/** Does something with a product, as its producer. */
export async function actOn(
  { service }: Pick<Connector, 'service'>,
  job_id: string,
  action: string,
  body: object,
): Promise<unknown> {
  return service.route('POST', `${JOBS}/${job_id}/${action}`, body);
}

/** An order whose images aren't there yet. Fails when there is none with this id. */
export async function readOpenOrder(
  connector: Pick<Connector, 'service'>,
  id: string,
  request_id: string,
): Promise<ImageOrder> {
  const job = await readJob(connector, id);
  const request = job.preparation?.requests?.[request_id];
  if (request?.module !== 'images' || !isOpenOrder(request)) throw refuse('图片请求不存在、已过期或已有成果');
  return { job, request };
}

/** The order of a plan. Undefined when the product has no such order. */
export async function findOrder(
  connector: Pick<Connector, 'service'>,
  { job_id, builder_id, request_id, input_digest, input_revision }: ConnectorPlan,
): Promise<ImageOrder | undefined> {
  const job = await readJob(connector, job_id);
  const request = job.preparation?.requests?.[request_id];
  const isSame =
    job.builder_id === builder_id &&
    request?.module === 'images' &&
    request.input_digest === input_digest &&
    request.input_revision === input_revision;
  return isSame ? { job, request } : undefined;
}

/** Everything that costs money asks here first: the product must still be the one that the images were ordered for. */
export async function checkExecutionPreconditions(
  connector: Connector,
  plan: ConnectorPlan,
): Promise<ImageOrder> {
  await requireSameRights(connector.registry, plan);
  const order = await findOrder(connector, plan);
  if (!order) throw refuse('商品已经没有这次做图的记录，请重新开始做图');
  const { state } = order.request;
  if (state === 'stale') throw refuse('商品资料有改动，这些图片已经停止制作。请重新开始做图');
  if (state === 'completed') throw refuse('商品的图片已经交付，不用再制作');
  // With another channel, the same images are ordered anew. Nobody wants to pay for both.
  const { image_request_id: followed } = order.job.preparation?.operation_plan ?? {};
  if (followed && followed !== plan.request_id)
    throw refuse('这个商品的图片已改用另一个渠道制作，这一组不再继续');
  await requireSameFiles(connector, plan, order.request);
  return order;
}

/** The seller's photos and certificates must still be those that the images were ordered with. */
export async function requireSameFiles(
  { known }: Pick<Connector, 'known'>,
  { qualifications }: Pick<ConnectorPlan, 'qualifications'>,
  { input }: ProductionRequest,
): Promise<void> {
  const certificates = input.attachments?.filter(({ id, asset_id }) =>
    qualifications.some(file => file.id === (asset_id || id)),
  );
  const needed = [...(input.source_images ?? []), ...(certificates ?? [])];
  for (const { path = '', sha256, name } of needed)
    if ((await currentDigest(path, known)) !== sha256)
      throw refuse(`“${name}”已被改动或删除，已停止做图。请到“基础资料”重新添加这个文件`);
}
