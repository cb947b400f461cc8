import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { System } from '../system.ts';

/** The paths below the program folders of Windows. The first browser that is found is used. */
const WINDOWS_BROWSERS = [
  'Microsoft/Edge/Application/msedge.exe',
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
];

const WINDOWS_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'];

const OTHER_BROWSERS = [
  'microsoft-edge',
  'microsoft-edge-stable',
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
];

/** The installed browser that shows the program's windows. Without one, the error says how to install it. */
export function findBrowser({ platform, env }: System = process): string {
  const chosen = env.VENDARA_BROWSER;
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new Error(`VENDARA_BROWSER 指定的浏览器不存在：${chosen}`);
  }
  const windows = platform === 'win32';
  const folders = windows ? WINDOWS_FOLDERS.map(name => env[name]) : env.PATH?.split(delimiter);
  for (const browser of windows ? WINDOWS_BROWSERS : OTHER_BROWSERS) {
    for (const folder of folders ?? []) {
      const path = folder && join(folder, browser);
      if (path && existsSync(path)) return path;
    }
  }
  const advice = windows
    ? '请先安装 Microsoft Edge，再重新打开'
    : '请先运行“sudo apt-get install chromium”安装';
  throw new Error(`没有找到 Edge、Chrome 或 Chromium 浏览器，${advice}`);
}
