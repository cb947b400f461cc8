import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';

/** Faults that a tester lets happen once each, to see whether a multi-link round survives them. */
export interface RecoveryFaults {
  enabled: boolean;
  /** Whether the fault has to happen now. After that it never happens again, until its file is removed by hand. */
  claim(kind: RecoveryFault, data: object): boolean;
}

export type RecoveryFault = (typeof FAULTS)[number];

const FAULTS = ['image-result', 'sku-apply'] as const;
const SCOPE = 'k418-mock-transmit-errors';

/** The start-up switch alone is not enough: a file has to confirm that this folder is meant for such tests. */
export function create(root: string, armed = false): RecoveryFaults {
  const folder = join(root, 'runtime', 'recovery-faults');
  if (armed && !isConfirmed(join(folder, 'armed.json')))
    throw refuse(
      '恢复验收无法开始：runtime/recovery-faults/armed.json 缺失或内容不对。请改正后重试，或去掉启动参数后重新打开软件',
    );
  return { enabled: armed, claim: (kind, data) => armed && claimIn(folder, kind, data) };
}

function isConfirmed(file: string): boolean {
  try {
    const marker: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(marker) && marker.scope === SCOPE;
  } catch {
    return false;
  }
}

function claimIn(folder: string, kind: RecoveryFault, data: object): boolean {
  if (!FAULTS.includes(kind)) throw new Error('未知恢复验收故障');
  const claim = JSON.stringify({ kind, ...data, at: new Date().toISOString() });
  try {
    writeFileSync(join(folder, `${kind}.json`), claim, { flag: 'wx' });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}
