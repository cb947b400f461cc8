import puppeteer from 'puppeteer-core';

const LIMIT_MS = 60_000;

/** Waits until the program's home page shows how many runs there are. Then it closes the window. */
export async function readHomePage(browserWSEndpoint: string): Promise<void> {
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  const [page] = await browser.pages();
  if (!page) throw new Error('The program has no window');
  await page.waitForFunction(
    () => {
      const counters = [...document.querySelectorAll('.run-counter strong')];
      return counters.length > 0 && counters.every(({ textContent }) => /^\d+$/.test(textContent));
    },
    { timeout: LIMIT_MS },
  );
  await page.close();
}
