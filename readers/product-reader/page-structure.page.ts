/** What an unknown page is made of, for whoever teaches the program to read it. It tells names and sizes, and no content. */
export default function pageStructure(): object {
  const MOST_SCRIPTS = 80;
  const MOST_KEYS = 30;
  const LONGEST = 5_000_000;
  const STATES = ['__NEXT_DATA__', '__INITIAL_STATE__', '__NUXT__', '__PRELOADED_STATE__'];

  const variables = window as unknown as Record<string, unknown>;
  // Object() turns null and undefined into an empty object, so the chain from rawData down to skus
  // gives undefined from the first gap on instead of throwing.
  const part = (value: unknown, name: string): unknown => Object(value)[name];
  // An array or a string yields its indexes here, such as 0, 1, 2, and null yields an empty list.
  const keys = (value: unknown): string[] => Object.keys(Object(value)).slice(0, MOST_KEYS);

  function keysOfJson({ type, textContent }: HTMLScriptElement): string[] {
    const text = textContent ?? '';
    // A text of 5,000,000 characters or more isn't parsed, but its length is still told in the
    // entry of its script.
    if (type !== 'application/json' || text.length >= LONGEST) return [];
    try {
      // Broken JSON in one script must not lose the rest of the record, so it counts as having no
      // keys.
      return keys(JSON.parse(text));
    } catch {
      return [];
    }
  }

  const { rawData } = variables;
  const store = part(rawData, 'store');
  const initData = part(store, 'initDataObj');
  const goods = part(initData, 'goods');
  const skus = part(goods, 'skus');
  return {
    ready: document.readyState,
    rawData: Boolean(rawData),
    store: Boolean(store),
    initData: Boolean(initData),
    goods: Boolean(goods),
    id: Boolean(part(goods, 'goodsID')),
    name: Boolean(part(goods, 'goodsName')),
    skuCount: Array.isArray(skus) ? skus.length : 0,
    scripts: [...document.scripts].slice(0, MOST_SCRIPTS).map(script => {
      const text = script.textContent ?? '';
      return {
        type: script.type,
        length: text.length,
        jsonKeys: keysOfJson(script),
        rawDataMarker: text.includes('rawData'),
        goodsMarker: /goodsID|goods_id|goodsName/.test(text),
      };
    }),
    frames: document.querySelectorAll('iframe').length,
    jsonStates: STATES.map(name => ({
      name,
      keys: Object.hasOwn(variables, name) ? keys(variables[name]) : [],
    })),
  };
}
