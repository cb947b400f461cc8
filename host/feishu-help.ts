import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Paths } from './paths.ts';
import { within } from './within.ts';

const DOCUMENT = '飞书连接说明.pdf';

/** Whoever clicked waits no longer for the system's word. */
const PATIENCE_MS = 3_000;
/** A program that fails only after that has shown the manual before. */
const SHOWN_MS = 30_000;

/** Opens the manual with the system's own program, else in a window that shows nothing but this file. */
export async function openFeishuHelp(
  desktop: Pick<Desktop, 'openWithSystem' | 'openDocumentWindow'>,
  { program, resources, packaged }: Paths,
): Promise<{ opened: true; mode: 'system' | 'window' }> {
  const path = packaged ? join(resources, 'help', DOCUMENT) : join(program, 'docs', DOCUMENT);
  if (!existsSync(path)) throw new Error('找不到飞书连接说明，请重新安装软件');
  const openWindow = () =>
    desktop.openDocumentWindow({ title: '飞书连接说明', path, width: 1000, height: 800 });

  const failed = desktop.openWithSystem(path).then(
    () => false,
    () => true,
  );
  if (await within(PATIENCE_MS, failed)) {
    await openWindow();
    return { opened: true, mode: 'window' };
  }
  within(SHOWN_MS, failed)
    .then(async late => {
      if (late) await openWindow();
    })
    .catch(() => {});
  return { opened: true, mode: 'system' };
}
