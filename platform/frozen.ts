/** Returns the same value. Nobody can change it any more. */
export function frozen<T>(value: T): T {
  // When an object is frozen, all its parts are frozen, too.
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const part of Object.values(value)) frozen(part);
  return Object.freeze(value);
}
