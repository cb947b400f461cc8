/** Remembers the values that were used last, and forgets the others. */
export interface Recent<Value> {
  get(key: string): Value | undefined;
  set(key: string, value: Value): void;
}

export function createRecent<Value>(most: number): Recent<Value> {
  const values = new Map<string, Value>();
  function set(key: string, value: Value): void {
    // A `Map` leaves a key at its old place when it is set again. Deleting it first moves it to
    // the end, so the first key is the one unused for longest.
    values.delete(key);
    values.set(key, value);
    const [oldest = key] = values.keys();
    if (values.size > most) values.delete(oldest);
  }
  return {
    get(key) {
      const value = values.get(key);
      if (value !== undefined) set(key, value);
      return value;
    },
    set,
  };
}
