import { LOCAL_IMAGE_PREFIX } from '../../contract/local-image.ts';

/** The address under which the page may show an image of the project that lies at this path. */
export function localImageUrl(path: string): string {
  return LOCAL_IMAGE_PREFIX + path.split('/').map(encodeURIComponent).join('/');
}
