/**
 * The source text of a function that runs in a page: the default export of a `*.page.ts` module. The page gets only the
 * text of this function. So such a module may import only types.
 */
export async function pageScript(module: URL): Promise<string> {
  const loaded: { default: unknown } = await import(module.href);
  if (typeof loaded.default !== 'function')
    throw new TypeError(`${module.pathname} exports no page function`);
  return String(loaded.default);
}
