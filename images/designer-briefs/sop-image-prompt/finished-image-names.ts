import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { type ImageKind, KIND_NAMES } from '../../../contract/images/planned-image.ts';
import { fileNameFrom } from '../../../platform/files.ts';

/** "台灯_主图_01": the kind of image, and at the end its number. Something else can be said behind it. */
const EXAMPLE = /^([^\n；;]{0,40})(?:主图|SKU图|详情图)([^\n；;\d]{0,10})\d+(?:\.\w+)?(?=$|[\n；;，,])/i;

/** Without its ending. The seller gives an example for one image, and the others are named after it. */
export function fileNameOf(
  kind: ImageKind,
  number: string,
  { file_naming = '' }: Pick<ImagePromptSettings, 'file_naming'>,
): string {
  const [, before = '', between = '_'] = EXAMPLE.exec(file_naming) ?? [];
  return fileNameFrom(`${before}${KIND_NAMES[kind]}${number && between}${number}`);
}

export function isNameExample(text = ''): boolean {
  return EXAMPLE.exec(text)?.[0] === text;
}
