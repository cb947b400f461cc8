import { LOCAL_IMAGE_PREFIX } from '../../contract/images/image-address.ts';

/** The address with which the page can show an image of the project. */
export function localImageUrl(path: string): string {
  return LOCAL_IMAGE_PREFIX + path.split('/').map(encodeURIComponent).join('/');
}
