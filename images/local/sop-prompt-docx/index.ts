/*
 * Assembles an instruction, its readable files and the list of materials into styled paragraphs,
 * and packs these with the fixed document parts into a zip archive, which is the Word file.
 */
import { basename } from 'node:path';
import { INSTRUCTION_FILE } from '../sop-image-prompt/composition.ts';
import type { Instruction } from '../sop-image-prompt/export-folder.ts';
import type { ImagePromptMaterial } from '../sop-image-prompt/materials.ts';
import { documentPart, FIXED_PARTS } from './package-parts.ts';
import { linesOf, paragraph, styledLine } from './paragraphs.ts';
import { zip } from './zip.ts';

const ABOUT =
  '以上制作指令与软件当前预览一致。以下为完整文字资料；实际图片和附件另见同名关联资料包，未嵌入本文。';
const NO_PHOTOS = '尚无实物照片或参考图；当前指令不代表生图资料已经齐全。';

/** An instruction as a Word document, with all texts that people read. Files for tools lie only in the folder beside it. */
export function create(
  { prompt, files }: Pick<Instruction, 'prompt' | 'files'>,
  materials: Pick<ImagePromptMaterial, 'file' | 'sha256'>[],
  folder: string,
): Buffer {
  // The prompt has its own section, so the instruction file is skipped. The test for ".json" is
  // case-sensitive.
  const read = [...files].filter(([name]) => name !== INSTRUCTION_FILE && !name.endsWith('.json'));
  // Blank lines are dropped from the files but not filtered from the prompt. Only the last part of
  // the folder's path is shown.
  const paragraphs = [
    paragraph('商品图片制作指令', 'Title'),
    paragraph('制作指令', 'Heading1'),
    ...linesOf(prompt).map(line => paragraph(line, 'Prompt')),
    paragraph('完整文字资料', 'Heading1'),
    paragraph(ABOUT),
    paragraph(`资料包：${basename(folder)}`),
    ...read.flatMap(([name, text]) => [
      paragraph(name, 'Heading1'),
      ...linesOf(text)
        .filter(line => line.trim() !== '')
        .map(styledLine),
    ]),
    paragraph('原素材清单', 'Heading1'),
    ...(materials.length === 0 ? [paragraph(NO_PHOTOS)] : []),
    ...materials.flatMap(({ file, sha256 }) => [paragraph(file), paragraph(`SHA-256 ${sha256}`, 'Data')]),
  ];
  // The map's order becomes the archive's order, with the document part last.
  return zip(new Map([...FIXED_PARTS, documentPart(paragraphs)]));
}
