import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { SourcingPreview } from '../contract/sourcing-preview.ts';
import { readAtOnce, removeIfPresent, replaceFile } from '../platform/files.ts';

/** The offer that waits for the seller's decision, with all that they have corrected. It outlasts the end of the program. */
export interface UndecidedOffer {
  readonly offer: SourcingPreview | undefined;
  /** Undefined when the seller has decided. Nobody has to wait until it is stored. */
  keep(offer: SourcingPreview | undefined): void;
  /** Settles when the last state is stored. */
  stored(): Promise<void>;
}

const FILE = 'runtime/sop-api/source-reads/1688/undecided.json';

export function openUndecidedOffer(root: string): UndecidedOffer {
  const path = join(root, FILE);
  let offer = readOffer(path);
  let storing: Promise<void> | undefined;

  async function store(): Promise<void> {
    try {
      await mkdir(dirname(path), { recursive: true });
      let stored: typeof offer;
      do {
        stored = offer;
        await (offer ? replaceFile(path, JSON.stringify(offer)) : removeIfPresent(path));
      } while (stored !== offer);
    } catch {
      // On a full disk, the offer is still there until the program ends.
    } finally {
      storing = undefined;
    }
  }

  return {
    get offer() {
      return offer;
    },
    keep(next) {
      offer = next;
      storing ??= store();
    },
    stored: async () => storing,
  };
}

/** Without it, or when it is damaged, the seller collects the offer again. */
function readOffer(path: string): SourcingPreview | undefined {
  try {
    return JSON.parse(readAtOnce(path).toString());
  } catch {
    return undefined;
  }
}
