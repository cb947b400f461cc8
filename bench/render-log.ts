import type { Page } from 'puppeteer-core';

/** The parts of the page that React has drawn again. */
export interface Renders {
  /** The name of each component that was drawn again. */
  components: string[];
  /** The keys of the table rows that contain these components. */
  rows: string[];
}

/** React's own record of a component or an element. */
interface Fiber {
  tag: number;
  flags: number;
  type: { displayName?: string; name?: string; render?: { name?: string } } | string | null;
  memoizedProps: Record<string, unknown> | null;
  child: Fiber | null;
  sibling: Fiber | null;
  /** The record of the same part at the drawing before this one. */
  alternate: Fiber | null;
}

declare global {
  interface Window {
    takeRenders(): Renders;
  }
}

/** Loads the page again, with a listener for everything that React draws. It also works in the production build. */
export async function logRenders(page: Page): Promise<void> {
  await page.evaluateOnNewDocument(listenToReact);
  await page.reload();
}

/** What was drawn again since the last call. */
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
      onCommitFiberRoot: (_: number, { current }: { current: Fiber }) => record(current, ''),
    },
    takeRenders() {
      const taken = { components, rows: [...rows] };
      components = [];
      rows = new Set();
      return taken;
    },
  });

  function record(fiber: Fiber, outerRow: string): void {
    const row = outerRow || rowOf(fiber);
    if (COMPONENTS.includes(fiber.tag) && fiber.flags & PERFORMED_WORK) {
      components.push(nameOf(fiber));
      if (row) rows.add(row);
    }
    // When nothing below was drawn, React uses the same child again.
    if (fiber.child === fiber.alternate?.child) return;
    for (let child = fiber.child; child; child = child.sibling) record(child, row);
  }

  /** The row's key when the part draws exactly one table row. */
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
