import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { isSameVersion } from '../../contract/updates.ts';
import { readJson } from '../../platform/files.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { Router } from '../router/index.ts';
import { appPayload, upperCaseDigests } from './app-payload.ts';

/** The running program. */
export interface RunningProgram {
  app_version: string;
  executable_path: string;
  resources_path: string;
  /** The folder of the program's own code. */
  app_path: string;
  sidecar_path: string;
}

export interface HealthRecord extends RunningProgram {
  app_layout: string;
  sidecar_rpc_ok: true;
  startup_selfcheck_ok: true;
  generated_at: string;
  [field: string]: unknown;
}

/** The installer's two records name different backups, or one of them is missing. */
export class BackupPointerError extends Error {}

/** The installer writes it into both of its records. */
const SCHEMA = 'vendara-update-cleanup-1';

/** The fields that must be equal in both records. The paths in them are never opened here. */
const SHARED_FIELDS = [
  'backup_path',
  'manifest_path',
  'backup_id',
  'manifest_sha256',
  'source_version',
  'target_version',
  'created_at',
];

const LARGEST_RECORD = 1024 * 1024;
const ANSWER_LIMIT_MS = 15_000;

/** Checks that the installed update is complete and works. Otherwise it throws the reason. */
export async function checkHealth(
  folder: string,
  program: RunningProgram,
  invoke: Router['invoke'],
): Promise<HealthRecord> {
  const { transaction, pointer } = await readRecords(folder);
  const { layout, payload_sha256 } = await checkFiles(program, transaction);
  await checkSidecar('system.ping', invoke);
  await checkSidecar('system.selfcheck', invoke);
  const { app_version } = program;
  const { manifest_path, source_version, target_version } = pointer;
  if (!isSameVersion(app_version, String(target_version)))
    throw new Error(`当前版本 ${app_version} 不是更新的目标版本 ${target_version}`);

  const { backup_path, backup_id, backup_marker_sha256, generation } = transaction;
  return {
    app_version,
    executable_path: program.executable_path,
    resources_path: program.resources_path,
    app_path: program.app_path,
    app_layout: layout,
    sidecar_path: program.sidecar_path,
    sidecar_rpc_ok: true,
    startup_selfcheck_ok: true,
    generated_at: new Date().toISOString(),
    startup_ok: true,
    sidecar_ok: true,
    self_check_ok: true,
    backup_path,
    backup_id,
    backup_marker_sha256,
    manifest_path,
    source_version,
    target_version,
    generation,
    payload_sha256,
  };
}

async function readRecords(folder: string) {
  const transaction = await readJson(join(folder, 'cleanup-pending.json'), { limit: LARGEST_RECORD });
  const pointer = await readJson(join(folder, 'backup.json'), { limit: LARGEST_RECORD });
  if (pointer === undefined) throw new BackupPointerError('找不到备份指针；保留备份');
  if (
    !isRecord(transaction) ||
    !isRecord(pointer) ||
    transaction.schema !== SCHEMA ||
    pointer.schema !== SCHEMA ||
    !pointer.backup_path ||
    !pointer.manifest_path ||
    SHARED_FIELDS.some(field => transaction[field] !== pointer[field])
  )
    throw new BackupPointerError('备份指针与待清理事务不一致；保留备份');
  return { transaction, pointer };
}

async function checkFiles(program: RunningProgram, transaction: Record<string, unknown>) {
  const [executable, sidecar] = await upperCaseDigests([program.executable_path, program.sidecar_path]);
  const { layout, hash: app } = await appPayload(program.app_path);
  const found = { executable, sidecar, app };
  const expected = transaction.payload_sha256;
  if (
    layout !== transaction.app_layout ||
    !isRecord(expected) ||
    Object.keys(expected).length !== 3 ||
    Object.entries(found).some(([part, digest]) => expected[part] !== digest)
  )
    throw new Error('程序文件与更新内容不一致；保留备份');
  return { layout, payload_sha256: found };
}

async function checkSidecar(
  type: 'system.ping' | 'system.selfcheck',
  invoke: Router['invoke'],
): Promise<void> {
  const answer = await waitAtMost(ANSWER_LIMIT_MS, invoke(type));
  if (answer === undefined) throw new Error(`助手在 ${ANSWER_LIMIT_MS / 1000} 秒内没有应答（${type}）`);
  if (typeof answer !== 'object' || answer === null) throw new Error('sidecar RPC/selfcheck 返回无效');
}
