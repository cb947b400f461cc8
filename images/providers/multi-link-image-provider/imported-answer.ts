import type { ImageSize } from '../../../contract/images/sizes.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { FoundAnswer } from './order-types.ts';
import type { Pictures } from './received-pictures.ts';
import { outcome } from './recorded-outcome.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';
import { query, type TaskOptions } from './wait-for-jimeng.ts';

/**
 * Takes the answer that a person has got from the service for a request whose own answer was lost. What a person copies can be
 * wrong, and a request is answered only once: so the answer counts only when its picture has been received, or when
 * the service still knows its task.
 */
export async function importAnswer(
  requestId: string,
  answer: FoundAnswer,
  check: ((picture: ImageSize) => void) | undefined,
  engine: TaskOptions & { records: RequestRecords; pictures: Pictures },
): Promise<void> {
  const { records, pictures } = engine;
  const { state } = await outcome(requestId, engine);
  if (state === 'answered') throw refuse('这次请求已经有图片服务的答复，不能再导入');
  const known = state === 'unknown' && (await records.read(requestId));
  if (!known) throw refuse('这次请求没有被图片服务接收，没有答复可以导入');
  const { state: _, error, http_status, ...request } = known;
  const answered: RequestRecord = { ...request, ...answer };
  if ('response' in answer) await pictures.receive(answered, check);
  else await query({ request_id: requestId, ...answer }, engine);
  await records.write(answered);
}
