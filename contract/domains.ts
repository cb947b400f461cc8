/**
 * Whether an address leads to one of these domains, or to a host below it, and by nothing but https: a page's answer may name
 * any address.
 */
export function isOnDomains(address: URL | null, domains: string[]): address is URL {
  if (!address) return false;
  const { protocol, username, password, port, hostname } = address;
  if (protocol !== 'https:' || username || password || port) return false;
  return domains.some(domain => hostname === domain || hostname.endsWith(`.${domain}`));
}
