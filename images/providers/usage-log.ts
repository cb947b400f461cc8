import { join } from 'node:path';
import { logWriter } from '../../platform/log-file.ts';

/** One line of the log: a request to an image service that is about to be sent, or how it ended. */
export interface UsageEvent {
  event: 'request_started' | 'request_result';
  request_id: string;
  feature:
    | 'builder.single_image'
    | 'multi_link.image'
    | 'connector.image'
    | 'oneclick.image'
    | 'oneclick.text';
  link_id: string | null;
  /** The next three only for the images of a plan. */
  plan_id?: string | null;
  slot_id?: string | null;
  attempt_id?: string | null;
  model: string;
  status: 'started' | 'success' | 'failure' | 'unknown';
  error_code?: string;
}

const LONGEST_LINK = 100;
const LONGEST_MODEL = 150;
const LONGEST_CODE = 80;

/** Returns a function that adds to the log of all paid requests. It never fails: no image is lost for a line. */
export function usageLog(state: string): (event: UsageEvent) => void {
  const write = logWriter(join(state, 'image-connector/usage.jsonl'));
  return ({ event, request_id, feature, link_id, model, status, error_code, ...plan }) => {
    const code = error_code?.replaceAll(/[^\w.-]/g, '').slice(0, LONGEST_CODE);
    const line = {
      event,
      at: new Date().toISOString(),
      request_id,
      feature,
      link_id: link_id?.slice(0, LONGEST_LINK) ?? null,
      ...plan,
      model: model.slice(0, LONGEST_MODEL),
      image_count: 1,
      status,
      ...(code && { error_code: code }),
    };
    write(`${JSON.stringify(line)}\n`);
  };
}
