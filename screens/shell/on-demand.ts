import { type ComponentType, createElement, type LazyExoticComponent, lazy, memo, useContext } from 'react';
import { AttemptContext } from '../kit/region-boundary.tsx';

type Load<P> = () => Promise<ComponentType<P>>;

const loads: Load<never>[] = [];

/** A page whose code is loaded when it is first shown, or earlier when the window is idle. */
export function onDemand<P extends object>(load: Load<P>) {
  loads.push(load as Load<never>);
  return loadable(load);
}

/** A part of the frame that may appear after the first page. */
export function whenIdle<P extends object>(load: Load<P>) {
  return loadable<P>(async () => {
    await idle();
    return load();
  });
}

/** React never loads the code of a component a second time. So each new attempt needs a new component. */
function loadable<P extends object>(load: Load<P>) {
  const attempts: LazyExoticComponent<ComponentType<P>>[] = [];
  return memo((props: P) => {
    const attempt = useContext(AttemptContext);
    attempts[attempt] ??= lazy(async () => ({ default: await withAntdSettings(load) }));
    return createElement(attempts[attempt], props);
  });
}

/** antd is half of all code, so the first page doesn't use it. Its settings come with the parts that are loaded later. */
async function withAntdSettings<P extends object>(load: Load<P>): Promise<ComponentType<P>> {
  const part = await load();
  const { AntdSettings } = await import('./antd-settings.tsx');
  return props => createElement(AntdSettings, null, createElement(part, props));
}

/** Loads the code of all pages, one after the other, whenever the window is idle. */
export async function loadWhenIdle(): Promise<void> {
  for (const load of loads) {
    await idle();
    // The seller hears of a failure when they open the page.
    await load().catch(() => {});
  }
}

/** Waits until nothing more urgent has to be drawn. */
async function idle(): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, 500));
  await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }));
}
