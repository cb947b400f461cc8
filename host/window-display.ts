import {
  DISPLAY_STEP,
  type DisplayState,
  LARGEST_DISPLAY,
  SMALLEST_DISPLAY,
} from '../contract/appearance.ts';
import type { Payload } from '../contract/commands/index.ts';
import type { MainWindow } from '../platform/desktop/index.ts';
import { readJson, replaceFile, setAside } from '../platform/files.ts';

export interface WindowDisplay {
  /** Serves `window.display`. */
  command(message: Payload): Promise<DisplayState>;
  /** Gives the page its display size again and tells it so. */
  announce(): Promise<DisplayState>;
  /** The same, unless the seller has chosen another size in the browser's own zoom control, which then holds. */
  follow(): Promise<DisplayState>;
}

const STANDARD = 100;
const RESIZE_REST_MS = 100;

/** Keeps the display size that the user chose, in a file of its own, and applies it to the window. */
export function attach(window: MainWindow, file: string): WindowDisplay {
  let current = STANDARD;
  let lastTurn: Promise<unknown> = restore().catch(() => {});

  /** One after the other: of two quick steps both must count. */
  function inTurn(work: () => Promise<DisplayState>): Promise<DisplayState> {
    const result = lastTurn.then(work);
    lastTurn = result.catch(() => {});
    return result;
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

  async function follow(): Promise<DisplayState> {
    const steps = Math.round((100 * (await window.zoomFactor())) / DISPLAY_STEP);
    const shown = clamp(steps * DISPLAY_STEP);
    return shown === current ? apply() : store(shown);
  }

  async function change({ action, percent, delta }: Payload): Promise<DisplayState> {
    if (action === 'get') return state();
    if (action === 'set') return store(validPercent(percent));
    if (action === 'reset') return store(STANDARD);
    if (action !== 'step') throw new Error('没有这种显示大小操作');
    if (delta !== DISPLAY_STEP && delta !== -DISPLAY_STEP) {
      throw new Error(`显示大小每次调整${DISPLAY_STEP}%`);
    }
    return store(clamp(current + delta));
  }

  return {
    async command(message) {
      if (window.closed) throw new Error('软件窗口尚未就绪');
      return inTurn(() => change(message));
    },
    announce: () => inTurn(apply),
    follow: () => inTurn(follow),
  };
}

/** Sees to it that the display size outlives every load of the page and every change of the window's size. */
export function fitApprovedLayout(window: MainWindow, display: WindowDisplay): void {
  let rest: NodeJS.Timeout | undefined;
  // A window that closes meanwhile needs no size any more.
  window.on('loaded', () => void display.announce().catch(() => {}));
  window.on('resized', () => {
    clearTimeout(rest);
    rest = setTimeout(() => display.follow().catch(() => {}), RESIZE_REST_MS);
  });
  window.on('closed', () => clearTimeout(rest));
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
    throw new Error(`显示大小须在${SMALLEST_DISPLAY}%至${LARGEST_DISPLAY}%之间，每档${DISPLAY_STEP}%`);
  }
  return percent;
}

async function savedPercent(file: string): Promise<number> {
  try {
    const saved = await readJson(file, { limit: 1024 });
    return saved === undefined ? STANDARD : validPercent((saved as { percent?: unknown } | null)?.percent);
  } catch {
    console.warn('显示大小记录无效，恢复100%');
    await setAside(file).catch(() => {});
    return STANDARD;
  }
}
