/** Makes plain data unchangeable, down to its last part, so that it can be handed out without a copy. */
export function frozen<T>(value: T): T {
  // What is frozen already came through here whole.
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const part of Object.values(value)) frozen(part);
  }
  return value;
}
