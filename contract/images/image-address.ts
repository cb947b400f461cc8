/** Below this path the page's own origin serves images of the project. */
export const LOCAL_IMAGE_PREFIX = '/local-image/';

/** The path on disk that such an address stands for; null for any other address. */
export function localImagePath(address: string): string | null {
  if (!address.startsWith(LOCAL_IMAGE_PREFIX)) return null;
  const segments = address.slice(LOCAL_IMAGE_PREFIX.length).split('/');
  try {
    return segments.map(decodeURIComponent).join('/');
  } catch {
    return null;
  }
}
