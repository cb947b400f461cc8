export interface ImageFormat {
  mime: string;
  /** Of its files, without the dot. A new file gets the first one. */
  extensions: readonly string[];
  /** How its files begin, one character a byte. A "?" stands for any byte. */
  start: string;
}

/** The formats that the program can read. A place that takes fewer of them picks its own from here. */
export const IMAGE_FORMATS = {
  png: { mime: 'image/png', extensions: ['png'], start: '\x89PNG\r\n\x1a\n' },
  jpeg: { mime: 'image/jpeg', extensions: ['jpg', 'jpeg', 'jfif'], start: '\xff\xd8\xff' },
  webp: { mime: 'image/webp', extensions: ['webp'], start: 'RIFF????WEBP' },
  // A text can begin with “BM”, too.
  bmp: { mime: 'image/bmp', extensions: ['bmp'], start: 'BM????\0\0\0\0' },
} satisfies Record<string, ImageFormat>;

const FORMATS: readonly ImageFormat[] = Object.values(IMAGE_FORMATS);

export const IMAGE_EXTENSIONS = FORMATS.flatMap(({ extensions }) => extensions);

/** Pictures that sellers also have, but that can't be read here, by how their files begin. */
const OTHER_PICTURES: readonly [name: string, start: string][] = [
  ['AVIF', '????ftypavi'],
  ...['hei', 'hev', 'mif', 'msf'].map((kind): [string, string] => ['HEIC', `????ftyp${kind}`]),
  ['GIF', 'GIF8'],
  ['TIFF', 'II*\0'],
  ['TIFF', 'MM\0*'],
  ['PSD', '8BPS'],
];

/**
 * For the dialogs in which the seller chooses pictures. Those that can't be read are shown there, too: the seller would miss
 * them, and learns only after the choice what to do about them.
 */
export const PICTURE_EXTENSIONS = [
  ...IMAGE_EXTENSIONS,
  ...['heic', 'heif', 'avif', 'gif', 'tif', 'tiff', 'psd'],
];

/** How the names of pictures end. Some have been saved twice, such as "红.jpg.jpg". */
const NAME_ENDINGS = new RegExp(`(?:\\.(?:${PICTURE_EXTENSIONS.join('|')}))+$`, 'i');

export function withoutPictureEnding(name: string): string {
  return name.replace(NAME_ENDINGS, '');
}

/** No image is shorter. */
const FEWEST_BYTES = 12;

/** The format of a file by what it holds, whatever its name says. */
export function imageFormat(bytes: Uint8Array): ImageFormat | undefined {
  if (bytes.length < FEWEST_BYTES) return undefined;
  return FORMATS.find(({ start }) => beginsWith(bytes, start));
}

/** The name of another picture format, such as "HEIC". */
export function otherPicture(bytes: Uint8Array): string | undefined {
  return OTHER_PICTURES.find(([, start]) => beginsWith(bytes, start))?.[0];
}

/** Whether a file begins like this. */
export function beginsWith(bytes: Uint8Array, start: string): boolean {
  return [...start].every(
    (character, index) => character === '?' || character.charCodeAt(0) === bytes[index],
  );
}
