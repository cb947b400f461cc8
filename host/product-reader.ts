import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ForeignWindow } from '../platform/desktop/foreign-window.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import { messageOf, traceOf } from '../platform/failure.ts';
import { replaceFile } from '../platform/files.ts';
import { pageScript } from '../platform/page-script.ts';
import { refuse } from '../platform/refusal.ts';
import type { ProductReader, StructureDiagnostic } from '../readers/product-reader/index.ts';
import type { LastingWork } from './lasting-work.ts';
import type { Log } from './startup-log.ts';

/** The one reader of product pages, for listings and for references. */
export type HostReader = Pick<ProductReader, 'read' | 'logout'> & LastingWork;

interface Surroundings {
  root: string;
  desktop: Pick<Desktop, 'ask' | 'openWithSystem'>;
  /** Brings the program's own window to the front. */
  comeBack(): Promise<void>;
  log: Log;
}

/** After a longer read, the seller has turned to something else. With a bad line, most pages come in this time. */
const AWAITED_MS = 30_000;

/** Nothing of the reader is loaded before a page is read. */
export function openProductReader({ root, desktop, comeBack, log }: Surroundings): HostReader {
  const profile = join(root, 'runtime', 'app-data', 'product-reader');
  const logs = join(root, 'runtime', 'logs');
  let reader: ProductReader | undefined;
  let isExporting = false;

  async function load(): Promise<ProductReader> {
    const { createReader } = await import('../readers/product-reader/index.ts');
    reader ??= createReader({ profile, writeDiagnostic, exportPage });
    return reader;
  }

  async function writeDiagnostic(record: StructureDiagnostic): Promise<true> {
    await replaceFile(join(logs, 'product-reader-diagnostic.json'), JSON.stringify(record, null, 2));
    return true;
  }

  async function exportPage(window: ForeignWindow): Promise<void> {
    if (isExporting || window.closed) return;
    isExporting = true;
    try {
      const path = await savePage(window, join(logs, 'reader-exports'));
      desktop
        .openWithSystem(join(logs, 'reader-exports'))
        .catch(error => log(`folder not shown ${traceOf(error)}`));
      await tell('页面 HTML 已保存', path);
    } catch (error) {
      await tell('页面导出失败', messageOf(error));
    } finally {
      isExporting = false;
    }
  }

  async function tell(title: string, message: string): Promise<void> {
    // The program may be closing.
    await desktop.ask({ title, message, buttons: ['知道了'] }).catch(() => {});
  }

  return {
    async read(text, options) {
      const began = Date.now();
      const goods = await (await load()).read(text, options);
      // Else the reading window would cover what it has read.
      if (Date.now() - began < AWAITED_MS) comeBack().catch(() => {});
      return goods;
    },
    logout: async () => (await load()).logout(),
    underWay: () => (reader?.busy ? 1 : 0),
    close: async () => reader?.close(),
  };
}

/** Saves the page as it is at this moment, for whoever teaches the program to read it. Returns the path of the file. */
async function savePage(window: ForeignWindow, folder: string): Promise<string> {
  const { platformURL } = await import('../readers/product-link.ts');
  platformURL(await window.address());
  const html = await window.run(await pageScript(new URL('./whole-page.page.ts', import.meta.url)));
  if (typeof html !== 'string' || !html.startsWith('<!DOCTYPE html>')) throw refuse('没有读到完整的页面');
  const path = join(folder, `product-page-${Date.now()}.html`);
  await mkdir(folder, { recursive: true });
  await replaceFile(path, html);
  if ((await stat(path)).size === 0) throw refuse('页面文件没有写入成功');
  return path;
}
