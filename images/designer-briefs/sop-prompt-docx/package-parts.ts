/*
 * Holds the XML of a Word package: the parts that never vary, built once while the module loads,
 * and the document part, built around the paragraphs it is given. Relationships lead from the
 * package to the document and from there to the styles, whose ids the paragraphs name.
 */
import type { Style } from './paragraphs.ts';

/**
 * These stand above FIXED_PARTS because its helpers read them while the module loads. Further
 * down, they would not be initialized yet.
 */
const OPC = 'http://schemas.openxmlformats.org/package/2006';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const WORDS = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml';

/** A4, with margins of 2 cm. */
const PAGE =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1134" w:header="567" w:footer="567" w:gutter="0"/></w:sectPr>';

/** The parts of the package that are the same in each document. */
export const FIXED_PARTS: readonly [path: string, xml: string][] = [
  [
    '[Content_Types].xml',
    `<Types xmlns="${OPC}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/word/document.xml" ContentType="${WORD_TYPE}.document.main+xml"/><Override PartName="/word/styles.xml" ContentType="${WORD_TYPE}.styles+xml"/></Types>`,
  ],
  ['_rels/.rels', relationship('rIdDocument', 'officeDocument', 'word/document.xml')],
  ['word/_rels/document.xml.rels', relationship('rIdStyles', 'styles', 'styles.xml')],
  ['word/styles.xml', stylesPart()],
];

/**
 * The paragraphs must be finished, escaped XML, since they are inserted as they are. The page
 * settings come last, where the format wants them in a body.
 */
export function documentPart(paragraphs: string[]): [path: string, xml: string] {
  const body = `<w:body>${paragraphs.join('')}${PAGE}</w:body>`;
  return ['word/document.xml', `<w:document xmlns:w="${WORDS}">${body}</w:document>`];
}

/**
 * A target is relative to the folder of the part that owns the relationship: styles.xml, named
 * from word/document.xml, is word/styles.xml.
 */
function relationship(id: string, type: string, target: string): string {
  return `<Relationships xmlns="${OPC}/relationships"><Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"/></Relationships>`;
}

function stylesPart(): string {
  const fonts = '<w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="Microsoft YaHei"/>';
  // Letters are measured in half points, so 22 is 11 pt. Spacing is in twentieths of a point, so
  // 60 is 3 pt.
  const usual = `<w:docDefaults><w:rPrDefault><w:rPr>${fonts}<w:color w:val="000000"/><w:sz w:val="22"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr>${spacing('w:after="60" w:line="260" w:lineRule="auto"')}</w:pPr></w:pPrDefault></w:docDefaults>`;
  const styles = [
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style>',
    style('Title', 'Title', `<w:keepNext/>${spacing('w:after="220"')}`, letters(34)),
    heading('Heading1', 0, spacing('w:before="360" w:after="100"'), letters(28)),
    heading('Heading2', 1, spacing('w:before="160" w:after="40"'), letters(22)),
    style('Bullet', 'Bullet', '<w:ind w:left="340" w:hanging="227"/>'),
    style('Prompt', 'Prompt', spacing('w:after="100" w:line="276" w:lineRule="auto"')),
  ];
  return `<w:styles xmlns:w="${WORDS}">${usual}${styles.join('')}</w:styles>`;
}

/**
 * The level counts from 0 and the name from 1, so level 0 gives “heading 1”. keepNext holds a
 * heading on the page of the paragraph after it.
 */
function heading(id: Style, level: number, place: string, look: string): string {
  return style(id, `heading ${level + 1}`, `<w:keepNext/>${place}<w:outlineLvl w:val="${level}"/>`, look);
}

/**
 * The type only admits known ids. A style added to it still has to be defined in the list above.
 */
function style(id: Style, name: string, place: string, look = ''): string {
  return `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="Normal"/><w:pPr>${place}</w:pPr><w:rPr>${look}</w:rPr></w:style>`;
}

function spacing(values: string): string {
  return `<w:spacing ${values}/>`;
}

function letters(size: number): string {
  return `<w:b/><w:color w:val="000000"/><w:sz w:val="${size}"/>`;
}
