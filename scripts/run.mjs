// The one script that runs on whatever Node a machine has: it brings the packages of the lock file, the
// project's own Node among them, and hands over to that.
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

// What Node makes of the sources is kept from run to run, which spares every start a noticeable time.
process.env.NODE_COMPILE_CACHE ??= `${root}node_modules/.cache/node`;

const [script, ...options] = process.argv.slice(2);
const child = spawn(node, [`${root}${script}`, ...options], { cwd: root, stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
// npm passes no signal on: a start that is ended from outside would leave the program behind.
const parent = process.ppid;
setInterval(() => process.ppid !== parent && child.kill(), 1000).unref();
child.on('exit', code => process.exit(code ?? 1));
