import type { Payload } from '../../contract/commands/index.ts';

export function isRecord(value: unknown): value is Payload {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** A text that the command can't do without, such as an id. */
export function requiredText(payload: Payload, key: string): string {
  const value = payload[key];
  if (typeof value !== 'string' || value === '') throw new Error(`请求内容有误，请刷新后重试（${key}）`);
  return value;
}
