import type { AnswersOf } from '../contract/commands/index.ts';
import { text } from '../contract/payload.ts';
import { refuse } from '../platform/refusal.ts';
import type { Sourcing } from './index.ts';

interface SourcingHost {
  sourcing: { load(): Promise<Sourcing> };
}

/** What the host does with offers of the wholesale market. */
export const sourcingCommands = {
  'sourcing1688.open': async ({ url }, { sourcing }) => (await sourcing.load()).open(url),
  'sourcing1688.status': async (_, { sourcing }) => (await sourcing.load()).status(),
  'sourcing1688.logout': async (_, { sourcing }) => (await sourcing.load()).logout(),
  'sourcing1688.read_current': async (_, { sourcing }) => (await sourcing.load()).readCurrent(),
  'sourcing1688.batch_start': async ({ urls }, { sourcing }) => (await sourcing.load()).startBatch(urls),
  'sourcing1688.batch_stop': async (_, { sourcing }) => (await sourcing.load()).stopBatch(),
  'sourcing1688.batch_resume': async (_, { sourcing }) => (await sourcing.load()).resumeBatch(),
  'sourcing1688.preview': async ({ record_id, id }, { sourcing }) =>
    (await sourcing.load()).preview(String(record_id ?? id)),
  'sourcing1688.preview_update': async (change, { sourcing }) =>
    (await sourcing.load()).change(text(change, 'record_id'), change.preview),
  async 'sourcing1688.generate'(order, { sourcing }) {
    const { queue_action, preview } = order;
    if (queue_action !== undefined && queue_action !== 'retry') throw refuse('排队操作无效');
    return (await sourcing.load()).generate(text(order, 'record_id'), preview, queue_action === 'retry');
  },
  async 'sourcing1688.skip'(order, { sourcing }) {
    const { queue_action } = order;
    if (queue_action !== undefined && queue_action !== 'cancel') throw refuse('排队操作无效');
    return (await sourcing.load()).skip(text(order, 'record_id'), queue_action === 'cancel');
  },
  'sourcing1688.records_list': async (query, { sourcing }) => (await sourcing.load()).list(query),
  'sourcing1688.record_get': async ({ id }, { sourcing }) => (await sourcing.load()).record(id),
} satisfies Partial<AnswersOf<'host', SourcingHost>>;
