import { basename } from 'node:path';
import { officePackage } from '../../../platform/office-package.ts';
import type { Instruction } from '../sop-image-prompt/export-folder.ts';
import { TASKS_FILE } from '../sop-image-prompt/text-for-image-tools.ts';
import { documentPart, FIXED_PARTS } from './package-parts.ts';
import { linesOf, paragraph, styledLine } from './paragraphs.ts';

/**
 * An instruction as a Word document: first what a person reads, and then the short text for image tools. Photos and files for
 * tools lie only in the folder beside it. Without photos, nobody has to look there.
 */
export function create(
  { prompt, files }: Pick<Instruction, 'prompt' | 'files'>,
  folder = '',
): Promise<Buffer> {
  const paragraphs = [
    paragraph('商品图片制作指令', 'Title'),
    ...(folder
      ? [paragraph(`照片和其他素材在文件夹“${basename(folder)}”里，要和这份文档一起交给做图的人。`)]
      : []),
    ...linesOf(files.get(TASKS_FILE) ?? '')
      .filter(line => line.trim() !== '')
      .map(styledLine),
    paragraph('给图片工具的指令', 'Heading1'),
    ...linesOf(prompt).map(line => paragraph(line, 'Prompt')),
  ];
  return officePackage([...FIXED_PARTS, documentPart(paragraphs)]);
}
