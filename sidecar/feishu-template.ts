/*
 * Compares the fields of the connected tables with the expected ones, and records an upgrade that
 * adds what is missing. A check returns a fingerprint of the tables, and an upgrade has to bring
 * the same one back, so it applies only to the state that was checked. Both get the tables from
 * `currentTemplate` and describe them with `statusOf`. After an upgrade the stored record takes
 * the place of the fixture file.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { NO_TABLES_YET } from '../contract/recognized-messages.ts';
import type { TemplateItem, TemplateRun, TemplateStatus } from '../contract/settings.ts';
import { writtenDigest } from '../platform/digest.ts';
import { readJson, replaceFile } from '../platform/files.ts';
import { now } from './clock.ts';
import type { Kind } from './database.ts';
import { refuse } from './refusal.ts';
import { hasConnection, requireConnection } from './settings.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const templateCommands = {
  'template.check': checkTemplate,
  'template.upgrade': upgradeTemplate,
} satisfies Answers;

/** The fields of each connected table, by the table's name. */
type Tables = Record<string, string[]>;

interface Template {
  tables: Tables;
  last_run?: TemplateRun;
  /** This sidecar reads no real tables. So there is nothing to check, unless a test has tables of its own. */
  samples?: boolean;
}

const TEMPLATES: Kind<Template> = { name: 'templates' };
const FEISHU = 'feishu';

const LARGEST_TABLES = 1024 * 1024;

const VERSION = '2026.09';
export const EXPECTED_TABLES: Tables = {
  店铺配置: ['店铺编号', '店铺后台名称', '是否启用', '运费模板', '发货时效'],
  商品资料: ['商品编码', '商品标题', '商品类目', '主图', '详情图', 'SKU明细', '商品卖点'],
  上架任务: ['任务编号', '商品编码', '店铺编号', '上架日期', '任务状态', '商品ID', '人工标记'],
};

async function checkTemplate(_: object, sidecar: Sidecar): Promise<TemplateStatus> {
  requireConnection(sidecar.records);
  const template = await currentTemplate(sidecar);
  const status = statusOf(template);
  if (!template.samples) return status;
  // Sample tables are complete by definition, so the version is blanked and the note says why
  // there is nothing to check.
  const note = hasConnection(sidecar.records) ? '示例店铺没有飞书表格' : NO_TABLES_YET;
  return { ...status, version: '', note };
}

async function upgradeTemplate(
  { fingerprint }: { fingerprint: string },
  sidecar: Sidecar,
): Promise<TemplateStatus> {
  const { records, script } = sidecar;
  requireConnection(records);
  const { tables } = await currentTemplate(sidecar);
  if (fingerprint !== writtenDigest(tables))
    throw refuse('飞书表格刚才有变化，请重新检查', 'template_changed');

  // Tables that lack only "人工标记" give one entry here, and complete ones give none. The pause at
  // the end grows with this list.
  const applied = missingFields(tables).map(({ table, field }) => ({ table, field, status: '已新增' }));
  // The backup comes before the record is written. If it fails, the old tables still stand, and
  // the same fingerprint can be used again.
  const backup_path = await backUp({ tables, applied }, sidecar);
  const last_run: TemplateRun = { status: '已完成', result: '成功', applied, error: '', backup_path };
  const upgraded = { tables: EXPECTED_TABLES, last_run };
  records.write(TEMPLATES, FEISHU, upgraded);
  // `pause` resolves to its second argument. The record is already written by then, so a check
  // during the wait sees the upgraded tables.
  return pause(script().step_ms * applied.length, statusOf(upgraded));
}

/** The upgraded tables. Before an upgrade: a test's own tables, or the complete ones of the sample stores. */
async function currentTemplate({ root, records }: Sidecar): Promise<Template> {
  // Once there is a record, the fixture file isn't read any more, and `samples` is gone too.
  const upgraded = records.read(TEMPLATES, FEISHU);
  if (upgraded) return upgraded;
  const file = join(root, 'runtime/sidecar-fixtures/feishu-tables.json');
  const found = (await readJson(file, { limit: LARGEST_TABLES })) as Tables | undefined;
  return found ? { tables: found } : { tables: EXPECTED_TABLES, samples: true };
}

function statusOf({ tables, last_run }: Template): TemplateStatus {
  const actions = missingFields(tables);
  return {
    fingerprint: writtenDigest(tables),
    compatible: true,
    current: actions.length === 0,
    version: VERSION,
    blocking: [],
    actions,
    note: actions.length > 0 ? '升级只新增缺少的字段，已有数据保持不变' : '',
    backup_path: last_run?.backup_path,
    last_run,
  };
}

/**
 * Goes through the expected tables only, so additional tables or fields cause no action. A table
 * that is absent altogether lacks each of its fields.
 */
function missingFields(tables: Tables): TemplateItem[] {
  return Object.entries(EXPECTED_TABLES).flatMap(([table, fields]) =>
    fields
      .filter(field => !tables[table]?.includes(field))
      .map(field => ({ table, field, explanation: '表里没有这个字段，升级时自动新增' })),
  );
}

/** Writes a file with the tables before the upgrade, and with what the upgrade adds. */
async function backUp(
  record: { tables: Tables; applied: TemplateRun['applied'] },
  sidecar: Sidecar,
): Promise<string> {
  // Windows allows no colons in file names, so "08:15:00.000Z" becomes "08-15-00.000Z".
  const time = now(sidecar).toISOString().replaceAll(':', '-');
  const file = join(sidecar.root, `runtime/exports/飞书模板备份-${time}.json`);
  await replaceFile(file, JSON.stringify(record, null, 2));
  return file;
}
