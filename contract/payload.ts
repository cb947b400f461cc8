import type { Payload } from './commands/declare.ts';
import { NOT_UNDERSTOOD } from './recognized-messages.ts';

/** A payload doesn't have the form that its command needs. */
export class PayloadError extends Error {}

/** A value with a type of its own keeps it: only of others, any field may be asked. */
export function isRecord<Value>(value: Value): value is RecordOf<Value> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Only types that say nothing about fields take a record with any field. */
type RecordOf<Value> = { any_field: true } extends Value
  ? Value & Payload
  : Exclude<Extract<Value, object>, readonly unknown[]>;

/** A text or a number as a text. Everything else counts as missing. */
export function asText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** The program's own records have about a dozen levels. Recursive functions fail at some thousands. */
const MOST_LEVELS = 100;

/** Whether a value is nested too deep for recursive functions. */
export function isTooDeep(value: unknown, levels = MOST_LEVELS): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some(part => isTooDeep(part, levels - 1));
}

/** A text that must not be empty, such as an id. */
export function requiredText(payload: object, key: string): string {
  return text(payload, key) || refuseField(key);
}

/** A text that may be empty. */
export function text(payload: object, key: string): string {
  const value = (payload as Payload)[key];
  return typeof value === 'string' ? value : refuseField(key);
}

/** A whole number from 0, or the given one when none was sent. */
export function count(payload: object, key: string, otherwise: number): number {
  const value = (payload as Payload)[key] ?? otherwise;
  return Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : refuseField(key);
}

/** Refuses a payload because of this field. Its name is for whoever wrote the sender, not for the seller. */
export function refuseField(key: string): never {
  throw new PayloadError(NOT_UNDERSTOOD, { cause: key });
}

/** Whether a cell of a source table has a value. */
export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}
