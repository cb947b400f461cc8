/** The key for the id of the open product plan. The shell writes it, too. */
export const SELECTED_PLAN = 'sop.selected';

/** The text that is stored on this computer under a key. Null when there is none or when the storage fails. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** The JSON value of a stored text. Null when there is none or when it is damaged. */
export function parseStored(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

/** Stores a text on this computer, or removes it with null. Nothing happens when the storage fails. */
export function writeStored(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // The pages also work without a storage. They only lose what was stored.
  }
}
