import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { SourcingPreview } from '../contract/sourcing/preview.ts';
import { readAtOnce, removeIfPresent, replaceFile } from '../platform/files.ts';

/** What the seller has chosen and not decided on yet. */
export interface Undecided {
  /** The offer that waits for their decision, with all that they have corrected. */
  offer?: SourcingPreview;
  /** The offers of the batch that are still to be read. */
  links: string[];
}

/** It outlasts the end of the program. */
export interface UndecidedOffers {
  readonly current: Undecided;
  /** Nobody has to wait until it is stored. */
  keep(current: Undecided): void;
  /** Settles when the last state is stored. */
  stored(): Promise<void>;
}

const FILE = 'runtime/sop-api/source-reads/1688/undecided.json';

export function openUndecidedOffers(root: string): UndecidedOffers {
  const path = join(root, FILE);
  let current = readUndecided(path);
  let storing: Promise<void> | undefined;

  async function store(): Promise<void> {
    try {
      await mkdir(dirname(path), { recursive: true });
      let stored: Undecided;
      do {
        stored = current;
        const isEmpty = !stored.offer && stored.links.length === 0;
        await (isEmpty ? removeIfPresent(path) : replaceFile(path, JSON.stringify(stored)));
      } while (stored !== current);
    } catch {
      // On a full disk, it is still there until the program ends.
    } finally {
      storing = undefined;
    }
  }

  return {
    get current() {
      return current;
    },
    keep(next) {
      current = next;
      storing ??= store();
    },
    stored: async () => storing,
  };
}

/** Without it, or when it is damaged, the seller collects the offers again. */
function readUndecided(path: string): Undecided {
  try {
    const { offer, links } = JSON.parse(readAtOnce(path).toString());
    return { offer, links: [...links] };
  } catch {
    return { links: [] };
  }
}
