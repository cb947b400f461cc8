import { extname } from 'node:path';
import { fileNameFrom } from '../../../platform/files.ts';
import type { ImagePromptMaterial, Listed } from './exported-files.ts';

export function fileName(number: number, { name, category }: Pick<Listed, 'name' | 'category'>): string {
  const extension = extensionOf(name);
  const stem = fileNameFrom(name.slice(0, name.length - extension.length), 40);
  return `${String(number).padStart(2, '0')}_${[category, stem].filter(Boolean).join('_')}${extension.toLowerCase()}`;
}

/** Empty for what Windows might read as something else than the end of a name. */
export function extensionOf(name: string): string {
  const extension = extname(name);
  return /^\.[\da-z]{1,10}$/i.test(extension) ? extension : '';
}

export function nameIn({ file }: Pick<ImagePromptMaterial, 'file'>): string {
  return file.slice(file.lastIndexOf('/') + 1);
}

/** The number by which an instruction names a file. */
export function numberOf({ file }: Pick<ImagePromptMaterial, 'file'>): string {
  return /(\d+)_[^/]*$/.exec(file)?.[1] ?? '';
}
