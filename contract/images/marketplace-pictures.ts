import { isOnDomains, MARKETPLACE } from '../service-addresses.ts';

/**
 * The secure address of a picture on the marketplace's own hosts. Pages leave out the scheme, or write the old one. Undefined
 * for any other address.
 */
export function marketplacePicture(address: string): string | undefined {
  const url = URL.parse(address.trim().replace(/^(?:http:)?\/\//i, 'https://'));
  return isOnDomains(url, MARKETPLACE.pictureDomains) ? url.href : undefined;
}
