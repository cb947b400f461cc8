import { requiredText } from '../../../contract/payload.ts';
import type { OfRound } from '../../../contract/rounds/actions.ts';
import type { PendingTaskContent } from '../../../contract/rounds/publishing.ts';
import type { Kind, Records } from '../../database.ts';
import { refuse } from '../../refusal.ts';
import { type Execution, readExecution } from '../../tasks/publish-steps.ts';
import { ROUNDS, readRound, saveRound } from '../records.ts';

/** Which links are published in which stores, and when. */
export type StartContent = OfRound & PendingTaskContent;

/** Links of a round that are started together, now or later. */
export interface RoundStart extends StartContent {
  task_id: string;
  state:
    | 'planned'
    | 'started'
    | 'missed'
    /** A local program has prepared it. Its round can still be changed. */
    | 'open'
    /** Before it began. */
    | 'cancelled'
    /** Something spoke against it when its time came. */
    | 'refused';
  /** What did. */
  reason: string;
  /** Counts its changes. */
  revision: number;
  /** Empty when a local program has made it. */
  start_request_id: string;
  /** The digest of the request that has made it. */
  request: string;
  /** Approves that its stores get something a second time. */
  approval: string;
  started_at: string;
  /** Of its links in their stores, once it is planned. */
  task_keys: string[];
  /** The runs of its links, and of those that were tried again. */
  batch_ids: string[];
}

const STARTS: Kind<RoundStart> = { name: `${ROUNDS.name}_starts` };

export function readStarts(records: Records): readonly RoundStart[] {
  return records.readAll(STARTS);
}

export function findStart(records: Records, payload: object): RoundStart {
  const start = records.read(STARTS, requiredText(payload, 'task_id'));
  if (!start) throw refuse('这次启动已不存在，请点“刷新”再看', 'not_found');
  return start;
}

/** A new one gets its id. Its round can't be changed while it is planned, nor once it has begun. */
export function saveStart(
  records: Records,
  start: StartContent & Pick<RoundStart, 'state'> & Partial<RoundStart>,
): RoundStart {
  const saved = {
    reason: '',
    start_request_id: '',
    request: '',
    approval: '',
    started_at: '',
    task_keys: [],
    batch_ids: [],
    ...start,
    task_id: start.task_id ?? records.nextId('start-'),
    revision: (start.revision ?? 0) + 1,
  };
  records.write(STARTS, saved.task_id, saved);
  const round = readRound(records, start.plan_id);
  const frozen = readStarts(records).some(
    ({ plan_id, state }) => plan_id === start.plan_id && (state === 'planned' || state === 'started'),
  );
  if (round && (round.frozen ?? false) !== frozen)
    saveRound(records, { ...round, frozen, revision: round.revision + 1 });
  return saved;
}

/** The latest executions that belong to a start. A link that was started again since belongs to another one. */
export function executionsOfStart(records: Records, { task_keys, batch_ids }: RoundStart): Execution[] {
  return task_keys.flatMap(key => {
    const execution = readExecution(records, key);
    return execution && batch_ids.includes(execution.batch_id) ? execution : [];
  });
}
