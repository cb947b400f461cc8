/*
 * Writes a zip archive by hand in one pass. File records and directory records are gathered in
 * separate lists, and the running offset tells the directory where each file starts.
 */
import { crc32 } from 'node:zlib';

const UTF8_NAMES = 0x0800;
const VERSION = 20;

/** An archive with these files, in this order. They aren't compressed. */
export function zip(entries: Map<string, string>): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [path, text] of entries) {
    const name = Buffer.from(path);
    const data = Buffer.from(text);
    const described = description(name, data);
    const header = Buffer.alloc(4);
    header.writeUInt32LE(0x04034b50);
    files.push(header, described, name, data);

    const central = Buffer.alloc(46);
    central.writeUInt32LE(0x02014b50);
    central.writeUInt16LE(VERSION, 4);
    // The shared 26 bytes follow the signature in a file header, but here they start at 6, after
    // an extra version field.
    described.copy(central, 6);
    central.writeUInt32LE(offset, 42);
    directory.push(central, name);
    // Must follow the directory record, which needs the file's start. A 5-byte name with 10 bytes
    // of data moves it by 4 + 26 + 5 + 10 = 45.
    offset += header.length + described.length + name.length + data.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(entries.size, 8);
  end.writeUInt16LE(entries.size, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...files, ...directory, end]);
}

/** What stands both before a file and in the directory. */
function description(name: Buffer, data: Buffer): Buffer {
  // The zeros left by alloc matter: compression method 0 means stored, so both sizes are the
  // data's length.
  const fields = Buffer.alloc(26);
  fields.writeUInt16LE(VERSION, 0);
  fields.writeUInt16LE(UTF8_NAMES, 2);
  fields.writeUInt32LE(crc32(data), 10);
  fields.writeUInt32LE(data.length, 14);
  fields.writeUInt32LE(data.length, 18);
  fields.writeUInt16LE(name.length, 22);
  return fields;
}
