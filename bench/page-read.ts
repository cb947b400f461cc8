import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createReader } from '../readers/product-reader/index.ts';
import { logIn, openSites } from '../tests/setup/sites/index.ts';
import { productLink } from '../tests/setup/sites/marketplace.ts';
import { medianRatio } from './median-ratio.ts';

const HUNDRED_SKUS = productLink('611200830047');

/** The time to read a product with 100 SKUs in the open window ÷ the time in which the same browser loads its page. */
export async function pageReadFigure(): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'page-read-'));
  const sites = await openSites();
  const reader = createReader({ profile, writeDiagnostic: async () => true, exportPage: async () => {} });
  // A read doesn't wait for pictures, so the page comes without them.
  sites.answer = ({ pathname }) => (pathname.endsWith('.jpg') ? { status: 404 } : undefined);
  let rounds = 0;
  /** A page that is open already isn't loaded again. */
  const nextLink = () => `${HUNDRED_SKUS}&round=${rounds++}`;
  try {
    // The seller has to log in first.
    await reader.read(HUNDRED_SKUS).catch(() => {});
    const page = await logIn(profile);

    const read = async () => {
      const began = performance.now();
      const { skus } = await reader.read(nextLink());
      if (skus?.length !== 100) throw new Error('Not all SKUs were read');
      return performance.now() - began;
    };
    const load = async () => {
      const began = performance.now();
      await page.goto(nextLink());
      return performance.now() - began;
    };
    await read();
    await load();
    return await medianRatio(21, read, load);
  } finally {
    await reader.close();
    await sites.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
