import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Paths } from './paths.ts';

const DOCUMENT = '飞书连接说明.pdf';

/** Opens the manual with the system's own program, else in a window that shows nothing but this file. */
export async function openFeishuHelp(
  desktop: Pick<Desktop, 'openWithSystem' | 'openDocumentWindow'>,
  { program, resources, packaged }: Paths,
): Promise<{ opened: true; mode: 'system' | 'window' }> {
  const path = packaged ? join(resources, 'help', DOCUMENT) : join(program, 'docs', DOCUMENT);
  if (!existsSync(path)) throw new Error('找不到飞书连接说明，请重新安装软件');
  try {
    await desktop.openWithSystem(path);
    return { opened: true, mode: 'system' };
  } catch {
    await desktop.openDocumentWindow({ title: '飞书连接说明', path, width: 1000, height: 800 });
    return { opened: true, mode: 'window' };
  }
}
