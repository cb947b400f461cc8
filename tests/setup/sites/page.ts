import type { SiteReply } from './index.ts';

const A_YEAR = 365 * 24 * 60 * 60;

/** More can be added at its end. */
export function page(title: string, body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${escaped(title)}</title><body>${body}`;
}

export function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
}

/** Leads the browser to another address. It keeps the cookie for a year. */
export function leadTo(address: string, cookie?: string): SiteReply {
  const lasting = `${cookie}; Path=/; Max-Age=${A_YEAR}; Secure; HttpOnly`;
  return { status: 302, headers: { Location: address, ...(cookie && { 'Set-Cookie': lasting }) } };
}
