import { decrypt, encrypt } from '../../../platform/secrets.ts';
import { createTurns } from '../../../platform/turns.ts';
import type { ImagePlace } from '../../channels/index.ts';
import type { ImageTransport } from '../transport.ts';
import { usageLog } from '../usage-log.ts';
import { askModel } from './ask-text-model.ts';
import type { PrepareOptions } from './checks-before-sending.ts';
import { importAnswer } from './imported-answer.ts';
import type { ImageProduction, ProductionEvent } from './order-types.ts';
import { openPictures } from './received-pictures.ts';
import { outcome } from './recorded-outcome.ts';
import { type Credential, openRecords } from './request-records.ts';
import { type Engine, generate } from './send-or-resume.ts';
import { query } from './wait-for-jimeng.ts';

export { create, managedPath } from './managed-requests.ts';
export { manifest } from './sent-photos.ts';

export interface ProductionOptions extends ImagePlace, PrepareOptions {
  request?: ImageTransport;
  credential?: Credential;
  /** A failure stops a request that wasn't sent yet. */
  onEvent?(event: ProductionEvent): unknown;
}

/** Engines are created for a moment, so this holds for all of them: one request is never worked on twice at a time. */
const inTurn = createTurns();

/** Makes images with an image service. Each request is paid at most once, whatever breaks on the way. */
export function createProduction(options: ProductionOptions): ImageProduction {
  const { state, request = fetch, credential = { encrypt, decrypt } } = options;
  const engine: Engine = {
    ...options,
    request,
    records: openRecords(state, credential),
    pictures: openPictures({ ...options, request }),
    log: usageLog(state),
    tell: async event => options.onEvent?.(event),
    isStopping: () => false,
  };
  // On Windows, names that differ only in their case are the same file.
  const alone = <T>(requestId: string, work: () => Promise<T>) =>
    inTurn(`${state} ${String(requestId).toLowerCase()}`, work);
  return {
    generate: (order, isStopping = engine.isStopping) =>
      alone(order.request_id, () => generate(order, { ...engine, isStopping })),
    ask: question => alone(question.request_id, () => askModel(question, engine)),
    query: wanted => query(wanted, engine),
    outcome: requestId => alone(requestId, () => outcome(requestId, engine)),
    importAnswer: (requestId, answer, check) =>
      alone(requestId, () => importAnswer(requestId, answer, check, engine)),
    giveUp: requestId => alone(requestId, () => engine.records.giveUp(requestId)),
  };
}
