/** The given fields of a record, as far as it has them. Their values aren't copied. */
export function only<T extends object, Key extends keyof T>(
  record: T,
  keys: readonly Key[],
): Partial<Pick<T, Key>> {
  const present = keys.filter(key => record[key] !== undefined);
  return Object.fromEntries(present.map(key => [key, record[key]])) as Partial<Pick<T, Key>>;
}
