/**
 * Serialises the live page; outerHTML has no doctype, so one is put in front.
 */
export default function wholePage(): string {
  return `<!DOCTYPE html>\n${document.documentElement.outerHTML}`;
}
