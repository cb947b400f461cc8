import { existsSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { constants, Script } from 'node:vm';
import { APP_TITLE } from '../contract/app.ts';
import { showError } from '../platform/error-box.ts';
import { LOCAL_SIDECAR } from './sidecar/local-sidecar.ts';

// The only script inside the packaged executable. The program's code is beside the executable, in `resources/app`. So
// the executable is also the interpreter of the local sidecar.
const folder = dirname(process.execPath);
const script = process.argv.includes(LOCAL_SIDECAR) ? 'sidecar/main.ts' : 'host/main.ts';
const path = join(folder, 'resources', 'app', script);
if (existsSync(path)) start();
else void reportMissingFiles();

function start(): void {
  enableCompileCache(join(folder, 'runtime', 'app-data', 'compiled'));
  // A script inside an executable can't import files. Code that is compiled with this option can.
  const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER;
  const load = new Script('address => import(address)', { importModuleDynamically }).runInThisContext();
  void load(pathToFileURL(path).href);
}

/** Explorer can start a program that is still in the archive. It unpacks only the program then, without its files. */
async function reportMissingFiles(): Promise<void> {
  const text = `请先把压缩包全部解压，再从解压后的文件夹中打开 ${APP_TITLE}.exe`;
  await showError(`${APP_TITLE} 无法启动`, text);
  process.exit(1);
}
