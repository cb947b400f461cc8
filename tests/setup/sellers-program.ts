import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';
import { pageOf } from '../../platform/desktop/index.ts';
import type { Script } from '../../sidecar/protocol/script.ts';
import { writeScript } from '../../sidecar/test-process.ts';
import { clickToClose } from './clicks.ts';
import { openProgram } from './program.ts';

/** The program with its window, as a seller uses it. */
export interface SellersProgram {
  /** The folder in which the program keeps its files. */
  root: string;
  page: Page;
  /** Sends a command from the page. */
  invoke<T extends PageCommand>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  /** Sets the local sidecar's switches. */
  script(switches: Partial<Script>): void;
  /** Chooses a folder in the program's dialog. */
  chooseFolder(folder: string): Promise<void>;
  end(): Promise<void>;
}

interface OpenPackage {
  /** The folder that Windows shows as `C:`. */
  drive: string;
  /** The package's folder in it. */
  root: string;
  /** The address of its browser. */
  browserWSEndpoint: string;
}

/** The package that `npm run windows` has opened, or else the program of this checkout. */
export function openSellersProgram(): Promise<SellersProgram> {
  const { PACKAGE } = process.env;
  return PACKAGE ? usePackage(JSON.parse(PACKAGE)) : openCheckout();
}

async function openCheckout(): Promise<SellersProgram> {
  const program = await openProgram();
  const page = await pageOf(program.window);
  return { ...program, page, invoke: invokeFrom(page), chooseFolder: folder => chooseInWindow(page, folder) };
}

async function usePackage({ root, drive, browserWSEndpoint }: OpenPackage): Promise<SellersProgram> {
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  const [page] = await browser.pages();
  if (!page) throw new Error('The package has no window');
  return {
    root,
    page,
    invoke: invokeFrom(page),
    script: switches => writeScript(root, switches),
    // The dialog belongs to Windows. Its stand-in reads the answer from this file.
    async chooseFolder(folder) {
      writeFileSync(
        join(drive, 'chosen-folder.txt'),
        `C:${folder.slice(drive.length).replaceAll('/', '\\')}`,
      );
    },
    end: () => page.close(),
  };
}

/** Sends commands from this page. */
export function invokeFrom(page: Page): SellersProgram['invoke'] {
  return (type, payload?: object) =>
    page.evaluate(
      (type, payload) => window.listingApp.invoke(type, payload as never),
      type,
      payload,
    ) as never;
}

/** Answers the dialog in which the program asks for a folder. The folder has one for main images. */
export async function chooseInWindow(page: Page, folder: string): Promise<void> {
  const target = await page.browser().waitForTarget(target => target.url().startsWith('about:blank#'));
  const dialog = (await target.page()) as Page;
  await dialog.waitForSelector('input[aria-label=文件夹]');
  await dialog.click('input', { count: 3 });
  await dialog.keyboard.type(folder);
  await dialog.keyboard.press('Enter');
  await dialog.locator('::-p-xpath(//nav/button[.="主图"])').wait();
  await clickToClose(dialog, dialog.locator('button.primary'));
}
