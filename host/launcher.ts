import { existsSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { constants, Script } from 'node:vm';
import { APP_TITLE } from '../contract/app.ts';
import { showError } from '../platform/error-box.ts';
import { LOCAL_SIDECAR } from './sidecar/command.ts';

// The only script inside the packaged executable. The program's code is beside the executable, in `resources/app`. So
// the executable can also run the local sidecar.
const folder = dirname(process.execPath);
const program = join(folder, 'resources', 'app');

/** A script inside an executable can't import files. Code that is compiled with this option can. */
const importFile = new Script('address => import(address)', {
  importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
}).runInThisContext() as (address: string) => Promise<unknown>;

if (existsSync(program)) enableCompileCache(join(folder, 'runtime', 'app-data', 'compiled'));
if (process.argv.includes(LOCAL_SIDECAR)) void run('sidecar/main.ts');
else run('host/main.ts').catch(reportMissingFiles);

function run(script: string): Promise<unknown> {
  return importFile(pathToFileURL(join(program, script)).href);
}

/** Explorer can start a program that is still in the archive. It unpacks only the program then, without its files. */
async function reportMissingFiles(error: unknown): Promise<void> {
  console.error(error);
  const text = `程序文件不完整。请把压缩包全部解压，再从解压后的文件夹中打开 ${APP_TITLE}.exe`;
  await showError(`${APP_TITLE} 无法启动`, text);
  process.exit(1);
}
