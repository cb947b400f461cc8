import { xmlText } from '../../../platform/office-package.ts';

/** The paragraph styles of the document, by their ids. */
export type Style = 'Normal' | 'Title' | 'Heading1' | 'Heading2' | 'Bullet' | 'Prompt';

/** In the texts of an instruction, these lines are headings. */
const HEADINGS: readonly [pattern: RegExp, style: Style][] = [
  [/^\d+\. (.+)$/, 'Heading1'],
  [/^【(.+)】$/, 'Heading2'],
];
/** Such as “画面：”, before what it names. */
const LABEL = /^[^：。，；“”]{1,30}：/;
const ITEM = /^- /;

/** A label at its start is bold. */
export function paragraph(text: string, style: Style = 'Normal'): string {
  const [label = ''] = LABEL.exec(text) ?? [];
  const rest = text.slice(label.length);
  const runs = [label && run(label, '<w:rPr><w:b/></w:rPr>'), rest && run(rest)].join('');
  return `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${runs}</w:p>`;
}

/** Blanks at the start of a line stay. */
function run(text: string, properties = ''): string {
  const parts = text.split('\t').map(part => `<w:t xml:space="preserve">${xmlText(part)}</w:t>`);
  return `<w:r>${properties}${parts.join('<w:tab/>')}</w:r>`;
}

export function linesOf(text: string): string[] {
  return text.split(/\r\n|\r|\n/);
}

/** A line as it looks best: a heading, an item of a list, or a text. */
export function styledLine(line: string): string {
  for (const [pattern, style] of HEADINGS) {
    const [, text] = pattern.exec(line) ?? [];
    if (text) return paragraph(text, style);
  }
  return ITEM.test(line) ? paragraph(line.replace(ITEM, '•\t'), 'Bullet') : paragraph(line);
}
