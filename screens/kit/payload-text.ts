import { HIDDEN, maskSecrets } from '../../contract/mask-secrets.ts';
import { isRecord } from '../../contract/payload.ts';
import { fieldLabel, stateLabel } from './labels.ts';

const STATE_KEYS = ['status', 'state', 'phase'];

const ACTIONS = new Map<unknown, string>([
  ['create', '新增'],
  ['update', '修改'],
  ['delete', '删除'],
  ['read', '读取'],
  ['get', '读取'],
  ['list', '查询'],
]);

/** A copy of a payload with its keys and states in the user's words. A raw one stays as it is. */
export function localizePayload(payload: unknown, raw = false): unknown {
  if (Array.isArray(payload)) return payload.map(member => localizePayload(member, raw));
  if (raw || typeof payload !== 'object' || payload === null) return payload;

  const shown: Record<string, unknown> = {};
  Object.entries(payload).forEach(([key, value], index) => {
    const label = fieldLabel(key, index);
    shown[Object.hasOwn(shown, label) ? `${label}（${index + 1}）` : label] = localizeValue(key, value);
  });
  return shown;
}

function localizeValue(key: string, value: unknown): unknown {
  if (STATE_KEYS.includes(key)) return stateLabel(value);
  if (key === 'action') return ACTIONS.get(value) ?? '执行动作（详见计划功能）';
  return localizePayload(value, key === 'fields');
}

/** A copy of a payload without its secrets. To be used before its keys get other names. */
export function maskPayload(payload: unknown): unknown {
  if (typeof payload === 'string') return maskSecrets(payload);
  if (Array.isArray(payload)) return payload.map(maskPayload);
  if (!isRecord(payload)) return payload;
  const masked = Object.entries(payload).map(([key, value]) => [
    key,
    isSecret(key) ? HIDDEN : maskPayload(value),
  ]);
  return Object.fromEntries(masked);
}

function isSecret(key: string): boolean {
  return maskSecrets(JSON.stringify({ [key]: 'a' })).includes(HIDDEN);
}
