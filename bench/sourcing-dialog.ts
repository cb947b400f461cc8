import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { SourcingImage, SourcingPreview } from '../contract/sourcing/preview.ts';
import type { QueuedPreview } from '../contract/sourcing/records.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { replaceFile } from '../platform/files.ts';
import { prepare } from '../sourcing/new-offer.ts';
import { pictureFolder } from '../sourcing/pictures.ts';
import { applyRows } from '../sourcing/row-edits.ts';
import { sampleOffer, sampleSku } from '../sourcing/test-offers.ts';
import { openProgram } from '../tests/setup/program.ts';
import { invokeFrom } from '../tests/setup/sellers-program.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { keyCost } from './key-cost.ts';
import { medianRatio } from './median-ratio.ts';

const PICTURES = 200;
const CHANGES = 21;
const COST = '.offer-table [data-column="成本"]';

/** The page's work for a key in the cost of an offer with 100 SKUs in three pack sizes ÷ the same with one row. */
export async function sourcingKeyFigure(): Promise<number> {
  return withOffers(async page => {
    const keysIn = (title: string) => async () => {
      await openOffer(page, title);
      await page.focus(COST);
      await keyCost(page);
      return keyCost(page);
    };
    return medianRatio(7, keysIn(LARGE), keysIn(SMALL));
  });
}

/** The time from leaving a changed cost in the large offer until its new price is painted, in milliseconds. */
export async function sourcingEditFigure(): Promise<number> {
  return withOffers(async page => {
    await openOffer(page, LARGE);
    const times: number[] = [];
    while (times.length < CHANGES) {
      await page.click(COST, { count: 3 });
      await page.keyboard.type(String(10 + times.length));
      times.push(await page.evaluate(leaveAndWait, COST));
    }
    return times.toSorted((a, b) => a - b)[Math.floor(CHANGES / 2)] ?? Number.NaN;
  });
}

const LARGE = '折叠收纳箱 100 个SKU';
const SMALL = '折叠收纳箱 1 个SKU';

/** Leaves the field, and answers how long it takes until the price of its row is another one. */
async function leaveAndWait(selector: string): Promise<number> {
  const field = document.querySelector<HTMLInputElement>(selector);
  const price = field?.closest('tr')?.querySelector<HTMLInputElement>('[data-column="售价"]');
  const before = price?.value;
  const began = performance.now();
  field?.blur();
  while (price?.value === before) await new Promise(painted => requestAnimationFrame(painted));
  await new Promise(painted => requestAnimationFrame(() => setTimeout(painted)));
  return performance.now() - began;
}

async function withOffers(measure: (page: Page) => Promise<number>): Promise<number> {
  const program = await openProgram();
  const page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home] .run-counter');
  try {
    const images = await savePictures(program.root);
    for (const [title, colours] of [
      [LARGE, 10],
      [SMALL, 1],
    ] as const) {
      const payload = { ...offerWith(title, colours), images } as QueuedPreview;
      await invokeFrom(page)('sourcing1688.record_save', {
        id: payload.record_id,
        title,
        payload,
        status: 'skipped',
        force_new: true,
        offer_id: payload.source.id ?? '',
        source_url: payload.source_url,
        plan_id: '',
        image_dir: pictureFolder(program.root, payload.source.id),
        failure_reason: '',
      });
    }
    return await measure(page);
  } finally {
    await program.end();
  }
}

/** With ten colours, there are 100 SKUs in three pack sizes. With one, there is one row. */
function offerWith(title: string, colours: number): SourcingPreview {
  const sizes = colours > 1 ? 10 : 1;
  const skus = Array.from({ length: colours * sizes }, (_, index) =>
    sampleSku([`颜色${Math.floor(index / sizes)}`, `尺码${index % sizes}`], { price: 6.8 }),
  );
  const preview = prepare(sampleOffer({ title, skus }), { multiplier: 2, image_mode: 'product' });
  return applyRows(preview, { bundle: colours > 1 });
}

async function savePictures(root: string): Promise<SourcingImage[]> {
  const folder = pictureFolder(root, sampleOffer().id);
  const saved = Array.from({ length: PICTURES }, async (_, order): Promise<SourcingImage> => {
    const name = `${order}.png`;
    const bytes = Buffer.from((await testPhoto(name, { shade: order })).data, 'base64');
    await replaceFile(join(folder, name), bytes);
    const url = `https://cbu01.alicdn.com/${name}`;
    return {
      kind: 'detail',
      url,
      order,
      name,
      size: bytes.length,
      sha256: '',
      status: 'saved',
      selected_for_ai: false,
    };
  });
  return Promise.all(saved);
}

/** Opens the page again with an offer from its history. */
async function openOffer(page: Page, title: string): Promise<void> {
  await page.reload();
  await page.locator('button[data-page=sourcing-1688]').click();
  await page.locator(`.sourcing-title[title="${title}"]`).click();
  await page.waitForSelector(COST);
  // With so many SKUs, the pictures are folded at first. While the dialog opens, the mouse would miss their line.
  const folded = await page.$('.offer-fold[aria-expanded=false]::-p-text(图片)');
  await folded?.evaluate(line => (line as HTMLButtonElement).click());
  await page.waitForSelector('.offer-pictures img');
  await page.waitForNetworkIdle();
}
