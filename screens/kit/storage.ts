/** Under this key stands the id of the product plan that is open. The shell writes it, too. */
export const SELECTED_PLAN = 'sop.selected';

/** What is stored under a key on this machine; null when there is nothing or the storage fails. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** What a stored text says as JSON; null when there is none or it is damaged. */
export function parseStored(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

/** Stores a text on this machine, or removes it with null. A storage that fails is ignored. */
export function writeStored(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // The screens work without a storage; they only forget.
  }
}
