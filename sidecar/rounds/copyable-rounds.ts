import { requiredText } from '../../contract/payload.ts';
import type { MultiLinkRound } from '../../contract/rounds/state.ts';
import type { Sidecar } from '../sidecar.ts';
import { readTasks } from '../tasks/task-records.ts';
import { linksOf, readRounds, type StoredRound } from './records.ts';
import { isPlanned } from './shown-round.ts';

/** Newest first. */
export function roundsOf(content: object, records: Sidecar['records']): MultiLinkRound[] {
  const product = requiredText(content, 'parent_record_id');
  const rounds = readRounds(records).filter(({ parent_record_id }) => parent_record_id === product);
  return rounds.toReversed().map(round => ({
    plan_id: round.plan_id,
    created_at: round.created_at,
    link_count: round.link_ids.length,
    stores: round.store_record_ids,
    published_store_ids: publishedStores(round, records),
    // A copy lacks the images that are still coming, and the seller would pay for them again.
    // One of a planned round would be published beside it.
    copyable:
      !round.working &&
      !isPlanned(round, records) &&
      linksOf(records, round).some(({ title }) => title.current_title !== ''),
  }));
}

function publishedStores({ plan_id }: StoredRound, records: Sidecar['records']): string[] {
  const published = readTasks(records).filter(
    ({ link, product_id }) => link?.plan_id === plan_id && product_id !== '',
  );
  return [...new Set(published.map(({ store_record_id }) => store_record_id))];
}
