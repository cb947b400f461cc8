import { type ComponentType, createElement, type LazyExoticComponent, lazy, memo, useContext } from 'react';
import { AttemptContext } from '../kit/region-boundary.tsx';

type Load<P> = () => Promise<ComponentType<P>>;

const loads: Load<never>[] = [];

/** A page whose code comes only when it is first shown, or when the window has nothing better to do. */
export function onDemand<P extends object>(load: Load<P>) {
  loads.push(load as Load<never>);
  return loadable(load);
}

/** A part of the frame that the first page comes before. */
export function whenIdle<P extends object>(load: Load<P>) {
  return loadable<P>(async () => {
    await idle();
    return load();
  });
}

/** React never forgets that some code did not come: each attempt of the region around it begins anew. */
function loadable<P extends object>(load: Load<P>) {
  const attempts: LazyExoticComponent<ComponentType<P>>[] = [];
  return memo((props: P) => {
    const attempt = useContext(AttemptContext);
    attempts[attempt] ??= lazy(async () => ({ default: await load() }));
    return createElement(attempts[attempt], props);
  });
}

/** Brings the code of all pages, one after the other, whenever the window is idle. */
export async function loadWhenIdle(): Promise<void> {
  for (const load of loads) {
    await idle();
    // Whoever opens the page learns of it.
    await load().catch(() => {});
  }
}

/** Lets what is on its way to the screen come first. */
async function idle(): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, 500));
  await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }));
}
