import type { Page } from 'puppeteer-core';

/** The time at which a page first showed content, in Unix milliseconds. The browser has recorded it. */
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
