import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { rolldown } from 'rolldown';
import sharp from 'sharp';
import { APP_TITLE } from '../../contract/app.ts';
import packageRecord from '../../package.json' with { type: 'json' };

const root = fileURLToPath(new URL('../..', import.meta.url));

const ICON_SIZES = [16, 20, 24, 32, 40, 48, 64, 256];
/** The number of the icon of Node itself. It is replaced. */
const ICON = 1;
const ENGLISH = 1033;
const UNICODE = 1200;
const RAW_DATA = 10;
/** Windows opens no console for a program of this kind. */
const WINDOW_PROGRAM = 2;

/** Node starts the script inside its own executable when this mark ends with 1. */
const MARK = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';

/** Options that the user has set for Node belong to other programs. They have no effect here. */
const NODE_OPTIONS = {
  disableExperimentalSEAWarning: true,
  execArgv: ['--disable-warning=ExperimentalWarning'],
  execArgvExtension: 'none',
};

/**
 * Makes a program from the Windows executable of Node. It runs the script, has the icon, and opens no console. The script
 * can read the texts with `getAsset`.
 */
export async function createExecutable(
  node: Buffer,
  script: string,
  texts: Record<string, string> = {},
): Promise<Uint8Array> {
  const mark = node.indexOf(`${MARK}0`);
  if (mark < 0) throw new Error('This build of Node has no place for a script');
  const marked = Buffer.from(node);
  marked.write('1', mark + MARK.length);

  // The signature of Node's publisher doesn't fit the changed file.
  const executable = NtExecutable.from(marked, { ignoreCert: true });
  executable.newHeader.optionalHeader.subsystem = WINDOW_PROGRAM;
  const resources = NtExecutableResource.from(executable);
  const bin = bytesOf(await packScript(script, texts));
  resources.entries.push({ type: RAW_DATA, id: 'NODE_SEA_BLOB', lang: ENGLISH, codepage: 0, bin });
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, ICON, ENGLISH, await drawIcons());
  programDetails().outputToResourceEntries(resources.entries);
  resources.outputResource(executable);
  return new Uint8Array(executable.generate());
}

/** The script and everything that it imports, in the form that Node looks for in its executable. */
async function packScript(script: string, texts: Record<string, string>): Promise<Uint8Array> {
  const work = mkdtempSync(join(tmpdir(), 'vendara-script-'));
  const main = join(work, 'script.cjs');
  const output = join(work, 'script.data');
  const config = join(work, 'config.json');
  try {
    const bundle = await rolldown({ input: script, platform: 'node' });
    await bundle.write({ file: main, format: 'cjs' });
    const assets: Record<string, string> = {};
    for (const [name, text] of Object.entries(texts)) {
      assets[name] = join(work, name);
      writeFileSync(assets[name], text);
    }
    writeFileSync(config, JSON.stringify({ main, output, assets, ...NODE_OPTIONS }));
    const { status, stderr } = spawnSync(process.execPath, ['--experimental-sea-config', config], {
      encoding: 'utf8',
    });
    if (status !== 0) throw new Error(`Node could not pack the script:\n${stderr}`);
    return readFileSync(output);
  } finally {
    rmSync(work, { recursive: true });
  }
}

function drawIcons(): Promise<Data.RawIconItem[]> {
  const picture = join(root, 'screens', 'icon.svg');
  return Promise.all(
    ICON_SIZES.map(async size => {
      const png = await sharp(picture, { density: 1024 }).resize(size).png().toBuffer();
      return Data.RawIconItem.from(png, size, size, 32);
    }),
  );
}

/** What Windows shows about the program, for example in its task manager. */
function programDetails(): Resource.VersionInfo {
  const { description, version } = packageRecord;
  const details = Resource.VersionInfo.createEmpty();
  details.lang = ENGLISH;
  details.setFileVersion(version);
  details.setProductVersion(version);
  details.setStringValues(
    { lang: ENGLISH, codepage: UNICODE },
    { ProductName: APP_TITLE, FileDescription: APP_TITLE, Comments: description },
  );
  return details;
}

/** The bytes alone: a buffer may be a part of a larger one. */
function bytesOf({ buffer, byteOffset, byteLength }: Uint8Array): ArrayBuffer {
  return buffer.slice(byteOffset, byteOffset + byteLength) as ArrayBuffer;
}
