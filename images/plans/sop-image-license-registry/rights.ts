import type { Payload } from '../../../contract/commands/index.ts';
import {
  type ImageRights,
  type License,
  REFERENCE_STATUSES,
  type ReferenceRight,
  RIGHTS_STATUSES,
  type RightsEvidence,
} from '../../../contract/images/rights.ts';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { isDigest } from '../../../platform/digest.ts';
import { RightsError } from './rights-error.ts';

type Readers = { [Field in keyof ImageRights]: (value: unknown, field: string) => ImageRights[Field] };

const READERS: Readers = {
  profile_id: readProfileId,
  provider: readName,
  service: readName,
  model: readName,
  model_version: readName,
  public_terms: value => readEvidence(isRecord(value) ? value : {}, 'public_terms'),
  account_basis: readText,
  code_license: readLicense,
  model_weights_license: readLicense,
  commercial_use_status: (value, field) => readStatus(value, RIGHTS_STATUSES, field),
  commercial_evidence: (value, field) => readEvidence(readRecord(value, EVIDENCE, field), 'license'),
  reference_rights: readReferenceRights,
};

/** What the seller calls the subject of a reason that starts so. */
const SUBJECTS = {
  profile_id: '图片渠道',
  provider: '模型提供方',
  service: '服务',
  model_weights_license: '模型权重许可',
  model_version: '模型版本',
  model: '模型',
  public_terms: '公开条款',
  account_basis: '账号或合同依据',
  code_license: '代码许可',
  commercial: '商业使用许可',
  license: '许可依据',
  reference: '参考图授权',
};

const EVIDENCE = ['source_ref', 'verified_at', 'basis'];
const REFERENCE_RIGHT = ['source_sha256', 'status', 'evidence_ref', 'verified_at', 'basis'];
const PROFILE_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/;
const ISO_DATE = /^\d{4}-\d{2}-\d{2}(?:T|$)/;
const LONGEST_NAME = 300;
const LONGEST_TEXT = 2000;

/** The rights in a payload or a file. What nobody has entered is empty or not verified. */
export function readRights(payload: Payload): ImageRights {
  if (Object.keys(payload).some(field => !Object.hasOwn(READERS, field)))
    throw new RightsError('图片授权登记没有保存，请重新打开这个商品，再填写一次', 'snapshot_unknown_field');
  const fields = Object.entries(READERS).map(([field, read]) => [field, read(payload[field], field)]);
  const rights: ImageRights = Object.fromEntries(fields);
  const { commercial_use_status: status, commercial_evidence, account_basis } = rights;
  requireEvidence({ status, ...commercial_evidence, account_basis }, 'commercial');
  return rights;
}

export function isDate(value: unknown): value is string {
  return typeof value === 'string' && ISO_DATE.test(value) && !Number.isNaN(Date.parse(value));
}

function readProfileId(value: unknown, field: string): string {
  if (typeof value !== 'string' || !PROFILE_ID.test(value)) throw invalid(`${field}_invalid`);
  return value;
}

function readName(value: unknown, field: string): string {
  if (!isFilled(value) || value.length > LONGEST_NAME) throw invalid(`${field}_invalid`);
  return value.trim();
}

function readText(value: unknown, field: string): string {
  const text = value ?? '';
  if (typeof text !== 'string' || text.length > LONGEST_TEXT) throw invalid(`${field}_invalid`);
  return text.trim();
}

function readDate(value: unknown, field: string): string | null {
  if (!value) return null;
  if (!isDate(value)) throw invalid(`${field}_invalid`);
  return value;
}

/** The first status is the one of things that nobody has looked at. */
function readStatus<Status extends string>(
  value: unknown,
  statuses: readonly [Status, ...Status[]],
  field: string,
): Status {
  const status = value === undefined ? statuses[0] : statuses.find(known => known === value);
  if (!status) throw invalid(`${field}_invalid`);
  return status;
}

function readRecord(value: unknown, fields: string[], field: string): Payload {
  const record = value === undefined ? {} : value;
  if (!isRecord(record)) throw invalid(`${field}_invalid`);
  if (Object.keys(record).some(key => !fields.includes(key))) throw invalid(`${field}_unknown_field`);
  return record;
}

function readEvidence({ source_ref, verified_at, basis }: Payload, field: string): RightsEvidence {
  return {
    source_ref: readText(source_ref, `${field}_source_ref`),
    verified_at: readDate(verified_at, `${field}_verified_at`),
    basis: readText(basis, `${field}_basis`),
  };
}

function readLicense(value: unknown, field: string): License {
  const record = readRecord(value, ['status', ...EVIDENCE], field);
  const status = readStatus(record.status, RIGHTS_STATUSES, `${field}.status`);
  const license = { status, ...readEvidence(record, 'license') };
  requireEvidence(license, field);
  return license;
}

function readReferenceRights(value: unknown): ReferenceRight[] {
  const list = value ?? [];
  if (!Array.isArray(list)) throw invalid('reference_rights_array_required');
  return list.map(readReferenceRight);
}

function readReferenceRight(value: unknown): ReferenceRight {
  const record = readRecord(value, REFERENCE_RIGHT, 'reference_right');
  const { source_sha256, status, evidence_ref, ...evidence } = record;
  if (!isDigest(source_sha256)) throw invalid('reference_source_sha256_invalid');
  const { source_ref, ...read } = readEvidence({ ...evidence, source_ref: evidence_ref }, 'reference');
  const right = {
    source_sha256,
    status: readStatus(status, REFERENCE_STATUSES, 'reference_status'),
    evidence_ref: source_ref,
    ...read,
  };
  requireEvidence(right, 'reference');
  return right;
}

/** What is called verified says by what. */
function requireEvidence(
  { status, ...evidence }: { status: string; [field: string]: unknown },
  field: string,
) {
  if (status === 'verified' && !Object.values(evidence).every(Boolean))
    throw invalid(`${field}_verified_evidence_required`);
}

function invalid(reason: string): RightsError {
  const [, subject] = Object.entries(SUBJECTS).find(([start]) => reason.startsWith(start)) ?? [];
  const flaw = reason.endsWith('evidence_required') ? '标为已核实时，需要填写全部依据' : '填写有误';
  return new RightsError(`图片授权登记的“${subject}”${flaw}，请修改后重新保存`, reason);
}
