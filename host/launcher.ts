import { statSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { dirname, join } from 'node:path';
import { getAsset } from 'node:sea';
import { pathToFileURL } from 'node:url';
import { constants, Script } from 'node:vm';
import { APP_TITLE } from '../contract/app.ts';
import { showError } from '../platform/error-box.ts';
import { LOCAL_SIDECAR } from './sidecar/executable.ts';

// The only script inside the packaged executable. The program's code is beside the executable, in `resources/app`. So
// the executable can also run the local sidecar.
const folder = dirname(process.execPath);
const program = join(folder, 'resources', 'app');

/** A script inside an executable can't import files. Code that is compiled with this option can. */
const importFile = new Script('address => import(address)', {
  importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
}).runInThisContext() as (address: string) => Promise<unknown>;

if (process.argv.includes(LOCAL_SIDECAR)) void run('sidecar/main.ts');
else if (isComplete()) run('host/main.ts').catch(reportMissingFiles);
else void reportMissingFiles();

/**
 * Explorer can start a program that is still in the archive. It unpacks only the program then, without its files. Virus
 * scanners remove single files. When an update is unpacked only in part, the files belong to two versions. The program
 * would fail much later, or work with a mixture of old and new rules.
 */
function isComplete(): boolean {
  const sizes: Record<string, number> = JSON.parse(getAsset('sizes', 'utf8'));
  try {
    return Object.entries(sizes).every(([file, size]) => statSync(join(folder, file)).size === size);
  } catch {
    return false;
  }
}

function run(script: string): Promise<unknown> {
  enableCompileCache(join(folder, 'runtime', 'app-data', 'compiled'));
  return importFile(pathToFileURL(join(program, script)).href);
}

async function reportMissingFiles(error?: unknown): Promise<void> {
  if (error) console.error(error);
  const text = `软件的文件不完整，可能没有全部解压，或被安全软件删除。请先关闭已打开的 ${APP_TITLE}，把压缩包重新全部解压到原来的位置，再从解压后的文件夹中打开 ${APP_TITLE}.exe`;
  await showError(`${APP_TITLE} 无法启动`, text);
  process.exit(1);
}
