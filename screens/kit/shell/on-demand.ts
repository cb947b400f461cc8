import { type ComponentType, lazy, memo } from 'react';

type Load<P> = () => Promise<ComponentType<P>>;

const loads: Load<never>[] = [];

/** A page whose code comes only when it is first shown, or when the window has nothing better to do. */
export function onDemand<P extends object>(load: Load<P>) {
  loads.push(load as Load<never>);
  return memo(lazy(async () => ({ default: await load() })));
}

/** Brings the code of all pages, one after the other, whenever the window is idle. */
export async function loadWhenIdle(): Promise<void> {
  for (const load of loads) {
    await idle();
    await load();
  }
}

/** Lets what is on its way to the screen come first. */
export async function idle(): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, 500));
  await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }));
}
