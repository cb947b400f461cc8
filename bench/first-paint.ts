import type { Page } from 'puppeteer-core';

/** When a page first showed something, in milliseconds since 1970. The browser notes it, so looking costs nothing. */
export function firstPaint(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const { promise, resolve } = Promise.withResolvers<PerformanceEntry>();
    new PerformanceObserver(list => {
      const [contentful] = list.getEntriesByName('first-contentful-paint');
      if (contentful) resolve(contentful);
    }).observe({ type: 'paint', buffered: true });
    return performance.timeOrigin + (await promise).startTime;
  });
}
