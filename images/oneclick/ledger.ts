import { join } from 'node:path';
import { RAISE_LIMIT } from '../../contract/images/oneclick-set.ts';
import { isRecord } from '../../contract/payload.ts';
import { DamagedFileError, readJson, replaceFile } from '../../platform/files.ts';
import { createTurns } from '../../platform/turns.ts';
import { config } from './config.ts';
import { fail } from './failure.ts';
import type { Attempt, SetRecord } from './set-record.ts';

/** What a request has cost, or may cost. */
export interface LedgerEntry {
  attempt_id: string;
  set_id: string;
  job_id: string;
  /** The key of the request. */
  stage: string;
  reserve_cny: number;
  /** "rejected" has cost nothing. */
  state: 'reserved' | 'settled' | 'rejected';
  at: string;
  cost_cny?: number;
  usage?: unknown;
  /** The service's own id. */
  request_id?: string;
  settled_at?: string;
  reason?: Attempt['error'];
  /** Nobody will ever know what it has cost. The whole reservation goes on counting. */
  unknown?: boolean;
}

/** In yuan. */
export interface Costs {
  spent_cny: number;
  reserved_cny: number;
  /** The part of `reserved_cny` that nobody will ever know. */
  unclear_cny: number;
}

/** What is shown as long as the ledger can't be read. */
export const NO_COSTS: Costs = { spent_cny: 0, reserved_cny: 0, unclear_cny: 0 };

/** What all sets together have cost. A request is entered before it is sent. */
export interface Ledger {
  /** Of one set, or of all. */
  costs(set_id?: string): Promise<Costs>;
  /** Fails when the set, or all of them, would cost more than they may. A request that is entered already stays as it is. */
  reserve(set: SetRecord, attempt: Attempt, cny: number): Promise<void>;
  /** Null removes the entry, since its request was never sent. One that is settled or rejected never changes. */
  change(attempt_id: string, changes: Partial<LedgerEntry> | null): Promise<void>;
  reserved(attempt_id: string): Promise<number>;
  /** The sets whose requests were cut off, by the end of the program for example. */
  openSets(): Promise<string[]>;
}

/** Yuan are added up as floating-point numbers here. */
export const TOLERANCE = 1e-8;
const LARGEST = 64 * 1024 * 1024;

/** The most that all sets together may cost. */
export const TOTAL_CAP = Math.min(config.task_budget_cny, config.live_budget_cny);

export function openLedger(folder: string, totalCap: number): Ledger {
  const file = join(folder, 'ledger.json');
  const inTurn = createTurns();

  async function read(): Promise<Record<string, LedgerEntry>> {
    const content = await readJson(file, { limit: LARGEST }).catch(error => {
      if (error instanceof DamagedFileError) return null;
      throw error;
    });
    if (content === undefined) return {};
    const entries = isRecord(content) ? content.entries : undefined;
    if (isRecord(entries) && Object.values(entries).every(isEntry))
      return entries as Record<string, LedgerEntry>;
    throw fail(
      `一键主图的费用记录损坏，这次没有扣费。请把这个文件移到别处，再试一次：${file}`,
      'LEDGER_DAMAGED',
    );
  }

  async function write(entries: Record<string, LedgerEntry>): Promise<void> {
    await replaceFile(file, JSON.stringify({ entries }, null, 2));
  }

  return {
    async costs(set_id) {
      const entries = Object.values(await read());
      return costsOf(entries.filter(entry => set_id === undefined || entry.set_id === set_id));
    },
    reserve: ({ set_id, job_id, budget_cny }, { id, key, label }, cny) =>
      inTurn(file, async () => {
        const entries = await read();
        if (entries[id]) return;
        const all = Object.values(entries);
        const total = (list: LedgerEntry[]) => {
          const { spent_cny, reserved_cny } = costsOf(list);
          return spent_cny + reserved_cny + cny - TOLERANCE;
        };
        if (total(all.filter(entry => entry.set_id === set_id)) > budget_cny)
          throw fail(
            `已到费用上限，停在${label}。本套上限${budget_cny}元；已完成的图片可以直接放进商品`,
            'BUDGET_LIMIT',
          );
        if (total(all) > totalCap)
          throw fail(
            `已到费用上限，停在${label}。所有套图累计上限${totalCap}元，${RAISE_LIMIT}`,
            'BUDGET_LIMIT',
          );
        const entry: LedgerEntry = {
          attempt_id: id,
          set_id,
          job_id,
          stage: key,
          reserve_cny: cny,
          state: 'reserved',
          at: new Date().toISOString(),
        };
        await write({ ...entries, [id]: entry });
      }),
    change: (attempt_id, changes) =>
      inTurn(file, async () => {
        const { [attempt_id]: entry, ...others } = await read();
        if (entry?.state !== 'reserved') return;
        await write(changes ? { ...others, [attempt_id]: { ...entry, ...changes } } : others);
      }),
    async reserved(attempt_id) {
      return (await read())[attempt_id]?.reserve_cny ?? 0;
    },
    async openSets() {
      const open = Object.values(await read()).filter(
        ({ state, unknown }) => state === 'reserved' && !unknown,
      );
      return [...new Set(open.map(({ set_id }) => set_id))];
    },
  };
}

function costsOf(entries: LedgerEntry[]): Costs {
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
  const reserved = entries.filter(({ state }) => state === 'reserved');
  return {
    spent_cny: sum(entries.map(({ state, cost_cny = 0 }) => (state === 'settled' ? cost_cny : 0))),
    reserved_cny: sum(reserved.map(({ reserve_cny }) => reserve_cny)),
    unclear_cny: sum(reserved.map(({ unknown, reserve_cny }) => (unknown ? reserve_cny : 0))),
  };
}

function isEntry(entry: unknown): boolean {
  return isRecord(entry) && typeof entry.set_id === 'string' && Number.isFinite(entry.reserve_cny);
}
