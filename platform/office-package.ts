import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';

/** The file of an office program, from the XML of its parts. The same parts always give the same bytes. */
export function officePackage(parts: Iterable<[path: string, xml: string]>): Promise<Buffer> {
  const zip = new ZipFile();
  const options = { mtime: new Date(2026, 0, 1), forceDosTimestamp: true, compress: false };
  for (const [path, xml] of parts) zip.addBuffer(Buffer.from(`${DECLARATION}\n${xml}`), path, options);
  zip.end();
  return buffer(zip.outputStream);
}
