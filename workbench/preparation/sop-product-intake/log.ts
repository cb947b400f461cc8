import { join } from 'node:path';
import { maskSecrets } from '../../../contract/mask-secrets.ts';
import { isRecord } from '../../../contract/payload.ts';
import type {
  PhotoOrder,
  RecognizedPhoto,
  RecognizedSkus,
  SkuTextOrder,
} from '../../../contract/products/photo-recognition.ts';
import { messageOf } from '../../../platform/failure.ts';
import { logWriter } from '../../../platform/log-file.ts';

type Type = 'builder.product_intake_recognize';
type Order = PhotoOrder | SkuTextOrder;
type Answer = RecognizedPhoto | RecognizedSkus;

/**
 * Notes what each recognition has cost and how it ended, one JSON object a line. The model's answer is paid for, so it
 * reaches the caller also when the log can't be written.
 */
export function logged(root: string, recognize: (type: Type, order: Order) => Promise<Answer>) {
  const write = logWriter(join(root, 'runtime/logs/product-intake.jsonl'));
  return async (type: Type, order: Order, request_id: string): Promise<Answer> => {
    const at = new Date().toISOString();
    const { mode } = order;
    const add = (outcome: object) =>
      write(`${maskedJson({ at, finished_at: new Date().toISOString(), mode, request_id, ...outcome })}\n`);

    const answer = await recognize(type, order).catch(error => {
      add({ usage: null, status: 'unknown', error: messageOf(error) });
      throw error;
    });
    add(outcomeOf(isRecord(answer) ? answer : { error: '模型没有答复' }));
    return answer;
  };
}

function outcomeOf(answer: Answer): object {
  const { usage, cost, known_cost, usage_complete, request_records, error, status } = answer;
  return {
    usage: usage ?? null,
    cost: cost ?? null,
    known_cost: known_cost ?? null,
    usage_complete: usage_complete ?? null,
    request_records: request_records ?? [],
    status: error ? 'error' : (status ?? 'completed'),
    error: error || null,
  };
}

function maskedJson(entry: object): string {
  // Each text is masked alone first. Otherwise a cookie in one of them would hide the rest of the line.
  const json = JSON.stringify(entry, (_key, value) =>
    typeof value === 'string' ? maskSecrets(value) : value,
  );
  return maskSecrets(json);
}
