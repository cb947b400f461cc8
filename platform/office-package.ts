import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
/** XML has no place for these, not even escaped. The last ones are halves of characters. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
const NOT_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]|\p{Cs}/gu;
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** The file of an office program, from the XML of its parts. The same parts always give the same bytes. */
export function officePackage(parts: Iterable<[path: string, xml: string]>): Promise<Buffer> {
  const zip = new ZipFile();
  const options = { mtime: new Date(2026, 0, 1), forceDosTimestamp: true, compress: false };
  for (const [path, xml] of parts) zip.addBuffer(Buffer.from(`${DECLARATION}\n${xml}`), path, options);
  zip.end();
  return buffer(zip.outputStream);
}

/** A text as it stands in XML. */
export function xmlText(text: string): string {
  return text.replace(NOT_IN_XML, '').replace(/[&<>"]/g, character => ESCAPES[character] ?? '');
}
