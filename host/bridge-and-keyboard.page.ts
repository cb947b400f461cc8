import type { DisplayCommand } from '../contract/appearance.ts';
import type { BridgeCommand, ListingApp } from '../contract/bridge.ts';
import type { PageCommand, PayloadArguments, ResultOf } from '../contract/commands/index.ts';
import type { ChannelMessages, EventChannel } from '../contract/events.ts';
import type { DISPLAY_STEP } from '../contract/limits.ts';
import type { BridgeHost } from '../platform/desktop/page-messages.ts';

/**
 * Gives the page its only connection to the host. Ctrl with the wheel or a key changes the display size. The browser's
 * own keys and its menu are blocked: with them, the seller could lose what is on the page.
 */
export default function bridge(host: BridgeHost<{ allowed: readonly string[] }>): void {
  const step: typeof DISPLAY_STEP = 5;
  const browserKeys = ['F5', 'F12', 'BrowserRefresh'];
  const browserShortcuts = ['Control+F4', 'Control+Shift+C', 'Shift+Escape'];
  const browserLetters = 'dhijnoprstuw';
  const allowed = new Set(host.settings.allowed);
  const events = new EventTarget();
  host.receive((channel, message) => events.dispatchEvent(new CustomEvent(channel, { detail: message })));

  const listingApp: ListingApp = {
    invoke,
    onEvent: callback => subscribe('sidecar:event', callback),
    onUpdate: callback => subscribe('updates:event', callback),
    onDisplay: callback => subscribe('window:display', callback),
  };
  Object.defineProperty(window, 'listingApp', { value: Object.freeze(listingApp), enumerable: true });

  window.addEventListener('wheel', resizeByWheel, { passive: false });
  window.addEventListener('keydown', resizeByKey, { capture: true });
  window.addEventListener('keydown', blockBrowserKeys, { capture: true });
  window.addEventListener('contextmenu', blockBrowserMenu, { capture: true });

  function invoke<T extends PageCommand>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  function invoke(type: PageCommand, payload: object = {}): Promise<unknown> {
    if (!allowed.has(type)) throw new Error(`不支持的命令：${type}`);
    return send({ type, payload });
  }

  function send(command: BridgeCommand): Promise<unknown> {
    return host.send(command);
  }

  function subscribe<C extends EventChannel>(channel: C, callback: (message: ChannelMessages[C]) => void) {
    const listener = (event: Event) => callback((event as CustomEvent<ChannelMessages[C]>).detail);
    events.addEventListener(channel, listener);
    return () => events.removeEventListener(channel, listener);
  }

  function resizeByWheel(event: WheelEvent): void {
    if (!event.ctrlKey || event.deltaY === 0) return;
    event.preventDefault();
    resize({ action: 'step', delta: event.deltaY < 0 ? step : -step });
  }

  function resizeByKey(event: KeyboardEvent): void {
    if (!event.ctrlKey || event.altKey || event.metaKey) return;
    const { key, code } = event;
    if (key === '+' || key === '=' || code === 'NumpadAdd') resize({ action: 'step', delta: step });
    else if (key === '-' || key === '_' || code === 'NumpadSubtract')
      resize({ action: 'step', delta: -step });
    else if (key === '0' || code === 'Numpad0') resize({ action: 'reset' });
    else return;
    event.preventDefault();
  }

  function blockBrowserKeys(event: KeyboardEvent): void {
    const { key, ctrlKey, shiftKey, altKey } = event;
    const shortcut = `${ctrlKey ? 'Control+' : ''}${shiftKey ? 'Shift+' : ''}${key}`;
    const letter = key.length === 1 && ctrlKey && !altKey && browserLetters.includes(key.toLowerCase());
    if (letter || browserKeys.includes(key) || browserShortcuts.includes(shortcut)) event.preventDefault();
  }

  /** Text fields and selected text keep the menu, for cut, copy and paste. */
  function blockBrowserMenu(event: MouseEvent): void {
    const field = event.target instanceof Element && event.target.closest('input, textarea');
    if (!field && String(getSelection()) === '') event.preventDefault();
  }

  /** The answer isn't needed: the host sends the new size as an event. A window that isn't ready keeps its size. */
  function resize(payload: DisplayCommand): void {
    send({ type: 'window.display', payload }).catch(() => {});
  }
}
