import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { fileURLToPath } from 'node:url';
import { JSDOM, VirtualConsole } from 'jsdom';
import { transformSync } from 'rolldown/utils';

// Tests can import the screens directly: JSX is compiled during the import, and style sheets are empty.
registerHooks({
  load(url, context, nextLoad) {
    if (url.endsWith('.css')) return { format: 'module', source: '', shortCircuit: true };
    if (!url.endsWith('.tsx')) return nextLoad(url, context);
    const path = fileURLToPath(url);
    const { code, errors } = transformSync(path, readFileSync(path, 'utf8'), {
      jsx: { runtime: 'automatic' },
    });
    if (errors.length > 0) throw new SyntaxError(errors.map(error => error.message).join('\n'));
    return { format: 'module', source: code, shortCircuit: true };
  },
});

const dom = new JSDOM('<!doctype html><div id="root"></div>', {
  url: 'https://vendara.invalid/',
  pretendToBeVisual: true,
  virtualConsole: new VirtualConsole(),
});
const { window } = dom;
const replaced = ['Event', 'CustomEvent', 'EventTarget', 'navigator'];
for (const name of Object.getOwnPropertyNames(window)) {
  if (name in globalThis && !replaced.includes(name)) continue;
  Object.defineProperty(globalThis, name, { configurable: true, writable: true, value: window[name] });
}

// These browser functions are missing in jsdom, and the screens need them.
class NothingObserved {
  observe(): void {}
  unobserve(): void {}
  disconnect(): void {}
}
Object.assign(window, {
  ResizeObserver: NothingObserved,
  matchMedia: (media: string) => ({
    media,
    matches: false,
    addEventListener() {},
    removeEventListener() {},
    addListener() {},
    removeListener() {},
  }),
});

// antd's forms open a message channel for every change and never close it. With real channels, Node would never end.
class TestMessageChannel {
  port1 = { onmessage: () => {} };
  port2 = { postMessage: () => void setTimeout(() => this.port1.onmessage()) };
}

Object.assign(globalThis, {
  ResizeObserver: NothingObserved,
  IntersectionObserver: NothingObserved,
  MessageChannel: TestMessageChannel,
  matchMedia: window.matchMedia,
  IS_REACT_ACT_ENVIRONMENT: true,
});

// For the message of a failure, Node would print an element with the whole page, until the memory is full.
const { equal } = assert;
const shown = (value: unknown) => (value instanceof Element ? value.outerHTML : String(value)).slice(0, 200);
Object.assign(assert, {
  equal(actual: unknown, expected: unknown, message?: string | Error) {
    if (!(actual instanceof Element || expected instanceof Element)) return equal(actual, expected, message);
    assert.ok(actual === expected, message ?? `${shown(actual)} is not ${shown(expected)}`);
  },
});
