/** Any part of a stored form may be missing or have another type. These functions read such a part as empty. */

export function trimmed(value: unknown): string {
  return String(value ?? '').trim();
}

export function rowsOf<T extends object>(list: T[] | null | undefined): Partial<T>[] {
  return Array.isArray(list) ? list.map(row => Object(row)) : [];
}

export function textsOf(list: string[] | null | undefined): string[] {
  return Array.isArray(list) ? list.map(text => String(text ?? '')) : [];
}
