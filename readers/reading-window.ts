import { rm } from 'node:fs/promises';
import {
  type ForeignWindow,
  type ForeignWindowOptions,
  openForeignWindow,
  PageChangedError,
} from '../platform/desktop/foreign-window.ts';
import { whenFree } from '../platform/files.ts';
import { createTurns } from '../platform/turns.ts';
import { waitAtMost } from '../platform/wait.ts';

/** The one window of a reader, in which the seller has logged in. */
export interface ReadingWindow {
  /** Undefined when it isn't open. */
  readonly current: ForeignWindow | undefined;
  /** Opens it, unless it is open. */
  open(): Promise<ForeignWindow>;
  /** The login stays. */
  close(): Promise<void>;
  /** Closes the window, and leaves nothing of the login. */
  forgetLogin(): Promise<void>;
}

const LOAD_LIMIT_MS = 25_000;

export function createReadingWindow(options: ForeignWindowOptions): ReadingWindow {
  const { profile } = options;
  // Two browsers can't use the same profile. After the seller has closed the window, its browser still writes the login
  // there, so `close` is also called then, to wait for its end.
  const inTurn = createTurns();
  let last: ForeignWindow | undefined;
  const current = () => (last?.closed ? undefined : last);

  return {
    get current() {
      return current();
    },
    open: () =>
      inTurn(profile, async () => {
        if (last?.closed) await last.close();
        last = current() ?? (await openForeignWindow(options));
        return last;
      }),
    close: () => inTurn(profile, async () => last?.close()),
    forgetLogin: () =>
      inTurn(profile, async () => {
        await last?.close();
        await whenFree(profile, () => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
      }),
  };
}

/** False when the page can't be reached, or takes too long. */
export async function isLoadedInTime(window: ForeignWindow, link: string): Promise<boolean> {
  const loading = window.load(link).then(
    () => true,
    () => false,
  );
  const isLoaded = (await waitAtMost(LOAD_LIMIT_MS, loading)) ?? false;
  if (!isLoaded) await window.stopLoading();
  return isLoaded;
}

/** For answers of a page: while it goes to another one, it has none. */
export function nullWhenChanged(error: unknown): null {
  if (error instanceof PageChangedError) return null;
  throw error;
}
