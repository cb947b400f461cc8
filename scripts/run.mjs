// This script runs on any version of Node. It installs the packages of the lock file. The project's own Node is one of
// them, and runs everything else.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const node = `${root}node_modules/node/bin/node${process.platform === 'win32' ? '.exe' : ''}`;
const stamp = `${root}node_modules/.installed-from`;

const lock = createHash('sha256')
  .update(readFileSync(`${root}package-lock.json`))
  .digest('hex');
if (!existsSync(node) || !existsSync(stamp) || readFileSync(stamp, 'utf8') !== lock) {
  console.log('Installing packages…');
  const npm = process.env.npm_execpath;
  const [command, first] = npm ? [process.execPath, [npm]] : ['npm', []];
  const { status } = spawnSync(command, [...first, 'ci', '--include=dev', '--no-fund', '--no-audit'], {
    cwd: root,
    stdio: 'inherit',
    shell: !npm && process.platform === 'win32',
  });
  if (status !== 0) process.exit(status ?? 1);
  if (!existsSync(node)) {
    console.error(
      'npm was told to skip install scripts, so there is no Node here. Allow that of the package "node".',
    );
    process.exit(1);
  }
  writeFileSync(stamp, lock);
}

// Node keeps its compiled code here. This makes every start faster.
process.env.NODE_COMPILE_CACHE ??= `${root}node_modules/.cache/node`;

const [script, ...options] = process.argv.slice(2);
const child = spawn(node, [`${root}${script}`, ...options], { cwd: root, stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
// npm doesn't forward signals. Without this check, the program would continue when npm is ended from outside.
const parent = process.ppid;
setInterval(() => process.ppid !== parent && child.kill(), 1000).unref();
child.on('exit', code => process.exit(code ?? 1));
