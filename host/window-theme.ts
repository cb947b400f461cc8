import type { Palette } from '../contract/appearance.ts';
import type { MainWindow } from '../platform/desktop/index.ts';
import { refuse } from '../platform/refusal.ts';

const LIGHT_SYMBOLS = '#e8f5ff';

/** The colours of the window's frame. They match the page. */
export const colors: Readonly<Record<Palette, { background: string; symbols: string }>> = {
  blue: { background: '#060f1d', symbols: LIGHT_SYMBOLS },
  teal: { background: '#031416', symbols: LIGHT_SYMBOLS },
  gold: { background: '#10100f', symbols: LIGHT_SYMBOLS },
  business: { background: '#f5f6f8', symbols: '#1f2a3d' },
};

/** Used until the page has sent the seller's theme. */
export const FIRST_COLORS = colors.business;

export async function apply(window: MainWindow | undefined, theme: unknown): Promise<{ theme: Palette }> {
  if (!isPalette(theme)) throw refuse('没有这种界面配色');
  if (!window || window.closed) throw refuse('软件窗口尚未就绪，不能切换配色');
  await window.setFrameColors(colors[theme]);
  return { theme };
}

function isPalette(theme: unknown): theme is Palette {
  return typeof theme === 'string' && Object.hasOwn(colors, theme);
}
