import type { JobView } from '../../contract/products/listing-jobs.ts';
import { isOpenOrder, type ProductionRequest } from '../../contract/products/orders.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Connector } from './connector-options.ts';
import type { ConnectorPlan } from './plan-fields.ts';

/** A product's order for images, as it is now. */
export interface ImageOrder {
  job: JobView;
  request: ProductionRequest;
}

export const JOBS = '/api/v1/preparation-jobs';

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
