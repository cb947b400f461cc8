import type { MainWindowOptions } from './index.ts';
import type { Session } from './pipe.ts';

/** A resize counts as ended when the size hasn't changed for this time. */
export const RESIZE_END_MS = 100;

/** Only needed at the first start of a profile: after that, the browser remembers it. */
export async function maximise(session: Session): Promise<void> {
  const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
  if (bounds.windowState === 'maximized') return;
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
}

/**
 * The window is maximised at the start. It gets its normal size when it is restored for the first time. After each
 * resize, it is made larger if it is below the smallest size.
 */
export function sizeKeeper(session: Session, options: MainWindowOptions): () => void {
  let timer: NodeJS.Timeout | undefined;
  let restored = false;

  async function fixSize(): Promise<void> {
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
    if (bounds.windowState !== 'normal') return;
    const { width = 0, height = 0 } = restored ? bounds : options;
    restored = true;
    const wanted = { width: Math.max(width, options.minWidth), height: Math.max(height, options.minHeight) };
    if (wanted.width === bounds.width && wanted.height === bounds.height) return;
    await session.send('Browser.setWindowBounds', { windowId, bounds: wanted });
  }

  return () => {
    clearTimeout(timer);
    timer = setTimeout(() => fixSize().catch(() => {}), RESIZE_END_MS);
  };
}
