/** A copy of a record that was read from JSON, which the caller may change. Large ones take structuredClone much longer. */
export function copyRecord<T>(record: T): T;
export function copyRecord(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyRecord);
  const copy: Record<string, unknown> = { ...value };
  for (const key in copy) copy[key] = copyRecord(copy[key]);
  return copy;
}
