import type { DisplayState } from '../contract/appearance.ts';
import type { Payload } from '../contract/commands/index.ts';
import { DISPLAY_STEP, LARGEST_DISPLAY, SMALLEST_DISPLAY } from '../contract/limits.ts';
import type { MainWindow } from '../platform/desktop/index.ts';
import { BlockedFileError, keepDamagedFile, readJson, replaceFile } from '../platform/files.ts';
import { refuse } from '../platform/refusal.ts';
import { createTurns } from '../platform/turns.ts';

export interface WindowDisplay {
  /** Answers the command `window.display`. */
  command(message: Payload): Promise<DisplayState>;
  /** Applies the saved display size again, and sends it to the page. */
  announce(): Promise<DisplayState>;
  /** The same. But if the seller has changed the size with the browser's zoom control, that size is saved and used. */
  adoptBrowserZoom(): Promise<DisplayState>;
}

const STANDARD_PERCENT = 100;
/** A resize counts as ended when the size hasn't changed for this time. */
const RESIZE_END_MS = 100;

/** Saves the display size that the user has chosen, and applies it to the window. */
export function attach(window: MainWindow, file: string): WindowDisplay {
  let current = STANDARD_PERCENT;
  const turns = createTurns();
  inTurn(restore).catch(() => {});

  /** One change after the other: the second of two quick steps must begin with the result of the first. */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    return turns('display', work);
  }

  async function restore(): Promise<void> {
    current = await savedPercent(file);
    await window.setZoomFactor(current / 100);
  }

  async function state(): Promise<DisplayState> {
    return { percent: current, zoomFactor: await window.zoomFactor() };
  }

  async function apply(): Promise<DisplayState> {
    await window.setZoomFactor(current / 100);
    const applied = await state();
    window.post('window:display', applied);
    return applied;
  }

  async function store(percent: number): Promise<DisplayState> {
    await replaceFile(file, `${JSON.stringify({ percent })}\n`);
    current = percent;
    return apply();
  }

  async function adoptBrowserZoom(): Promise<DisplayState> {
    const steps = Math.round((100 * (await window.zoomFactor())) / DISPLAY_STEP);
    const shown = clamp(steps * DISPLAY_STEP);
    return shown === current ? apply() : store(shown);
  }

  async function change({ action, percent, delta }: Payload): Promise<DisplayState> {
    if (action === 'get') return state();
    if (action === 'set') return store(validPercent(percent));
    if (action === 'reset') return store(STANDARD_PERCENT);
    if (action !== 'step') throw refuse('没有这种显示大小操作');
    if (delta !== DISPLAY_STEP && delta !== -DISPLAY_STEP) {
      throw refuse(`显示大小每次调整${DISPLAY_STEP}%`);
    }
    return store(clamp(current + delta));
  }

  return {
    async command(message) {
      if (window.closed) throw refuse('软件窗口尚未就绪');
      return inTurn(() => change(message));
    },
    announce: () => inTurn(apply),
    adoptBrowserZoom: () => inTurn(adoptBrowserZoom),
  };
}

/** Applies the display size again after every load of the page and every resize of the window. */
export function fitApprovedLayout(window: MainWindow, display: WindowDisplay): void {
  let resizeTimer: NodeJS.Timeout | undefined;
  // It may fail when the window closes. Then the size isn't needed any more.
  window.on('loaded', () => void display.announce().catch(() => {}));
  window.on('resized', () => {
    clearTimeout(resizeTimer);
    resizeTimer = setTimeout(() => display.adoptBrowserZoom().catch(() => {}), RESIZE_END_MS);
  });
  window.on('closed', () => clearTimeout(resizeTimer));
}

function clamp(percent: number): number {
  return Math.min(LARGEST_DISPLAY, Math.max(SMALLEST_DISPLAY, percent));
}

function validPercent(percent: unknown): number {
  if (
    typeof percent !== 'number' ||
    percent < SMALLEST_DISPLAY ||
    percent > LARGEST_DISPLAY ||
    percent % DISPLAY_STEP !== 0
  ) {
    throw refuse(`显示大小须在${SMALLEST_DISPLAY}%至${LARGEST_DISPLAY}%之间，每档${DISPLAY_STEP}%`);
  }
  return percent;
}

async function savedPercent(file: string): Promise<number> {
  try {
    const saved = await readJson(file, { limit: 1024 });
    return saved === undefined
      ? STANDARD_PERCENT
      : validPercent((saved as { percent?: unknown } | null)?.percent);
  } catch (error) {
    // The next start can read it again.
    if (error instanceof BlockedFileError) return STANDARD_PERCENT;
    console.warn('显示大小记录无效，恢复100%');
    await keepDamagedFile(file).catch(() => {});
    return STANDARD_PERCENT;
  }
}
