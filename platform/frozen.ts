/** The value itself, which nobody can change any more. */
export function frozen<T>(value: T): T {
  // What is frozen already is so with all its parts.
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const part of Object.values(value)) frozen(part);
  return Object.freeze(value);
}
