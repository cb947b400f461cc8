import type { Page } from 'puppeteer-core';

/** The parts of the page that React drew anew. */
export interface Renders {
  /** One name for each component that did work. */
  components: string[];
  /** The keys of the table rows that they stand in. */
  rows: string[];
}

/** What React keeps for a component or an element on the page. */
interface Fiber {
  tag: number;
  flags: number;
  type: { displayName?: string; name?: string; render?: { name?: string } } | string | null;
  memoizedProps: Record<string, unknown> | null;
  child: Fiber | null;
  sibling: Fiber | null;
  /** The same part as it was drawn before. */
  alternate: Fiber | null;
}

declare global {
  interface Window {
    takeRenders(): Renders;
  }
}

/** Loads the page anew with a listener to everything that React draws, in the production build as well. */
export async function logRenders(page: Page): Promise<void> {
  await page.evaluateOnNewDocument(listenToReact);
  await page.reload();
}

/** What was drawn anew since the last call. */
export function takeRenders(page: Page): Promise<Renders> {
  return page.evaluate(() => window.takeRenders());
}

function listenToReact(): void {
  const ELEMENT = 5;
  const COMPONENTS = [0, 1, 11, 15];
  const PERFORMED_WORK = 1;
  let components: string[] = [];
  let rows = new Set<string>();

  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot: (_: number, { current }: { current: Fiber }) => note(current, ''),
    },
    takeRenders() {
      const taken = { components, rows: [...rows] };
      components = [];
      rows = new Set();
      return taken;
    },
  });

  function note(fiber: Fiber, rowAround: string): void {
    const row = rowAround || rowOf(fiber);
    if (COMPONENTS.includes(fiber.tag) && fiber.flags & PERFORMED_WORK) {
      components.push(nameOf(fiber));
      if (row) rows.add(row);
    }
    // React hands on the very same children when nothing below was drawn.
    if (fiber.child === fiber.alternate?.child) return;
    for (let child = fiber.child; child; child = child.sibling) note(child, row);
  }

  /** The key of the one table row that a part draws. */
  function rowOf(fiber: Fiber): string {
    let drawn: Fiber | null = fiber;
    while (drawn && drawn.tag !== ELEMENT) drawn = drawn.child?.sibling ? null : drawn.child;
    return drawn?.type === 'tr' ? String(drawn.memoizedProps?.['data-row-key'] ?? '') : '';
  }

  function nameOf({ type }: Fiber): string {
    if (!type || typeof type === 'string') return '';
    return type.displayName ?? type.name ?? type.render?.name ?? '';
  }
}
