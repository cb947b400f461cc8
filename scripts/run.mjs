// This script runs on any version of Node. It installs the packages of the lock file. The project's own Node is one of
// them, and runs everything else.
import { spawn, spawnSync } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const onWindows = process.platform === 'win32';
const root = fileURLToPath(new URL('..', import.meta.url));
const packages = `${root}node_modules`;
const node = `${packages}/node/bin/node${onWindows ? '.exe' : ''}`;
const stamp = `${packages}/.installed-from`;
/** Old programs and libraries that were still in use when the packages were replaced. */
const replaced = `${root}runtime/replaced-programs`;

try {
  rmSync(replaced, { recursive: true, force: true });
} catch {
  // Some are still in use. A later start removes them.
}

const lock = createHash('sha256')
  .update(readFileSync(`${root}package-lock.json`))
  .digest('hex');
if (!existsSync(node) || !existsSync(stamp) || readFileSync(stamp, 'utf8') !== lock) {
  console.log('Installing packages…');
  if (onWindows && existsSync(packages)) removePrograms();
  const status = installPackages();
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
process.env.NODE_COMPILE_CACHE ??= `${packages}/.cache/node`;

const [script, ...options] = process.argv.slice(2);
const child = spawn(node, [`${root}${script}`, ...options], { cwd: root, stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  // A Windows console tells every process itself, and `kill` would end the program at once. So this one only waits.
  process.on(signal, () => onWindows || child.kill(signal));
}
if (!onWindows) {
  // npm doesn't forward signals. Without this check, the program would continue when npm is ended from outside.
  const parent = process.ppid;
  setInterval(() => process.ppid !== parent && child.kill(), 1000).unref();
}
child.on('exit', code => process.exit(code ?? 1));

/**
 * Windows deletes no file of a running program, such as this process or a Vendara that is still open. But it can be
 * moved, and npm finds nothing then that it can't delete.
 */
function removePrograms() {
  // `npm start` looks for Node here first. If the installation fails, it must find the system's Node again.
  rmSync(`${packages}/.bin`, { recursive: true, force: true });
  const names = readdirSync(packages, { recursive: true });
  for (const name of names.filter(name => /\.(exe|dll|node)$/.test(name))) {
    try {
      rmSync(`${packages}/${name}`);
    } catch {
      mkdirSync(replaced, { recursive: true });
      renameSync(`${packages}/${name}`, `${replaced}/${randomUUID()}`);
    }
  }
}

function installPackages() {
  const command = 'ci --include=dev --no-fund --no-audit';
  const inProject = { cwd: root, stdio: 'inherit' };
  // Not in this process's Node: it may be the one that is replaced.
  const { npm_execpath: npm, npm_node_execpath: npmNode = process.execPath } = process.env;
  return npm
    ? spawnSync(npmNode, [npm, ...command.split(' ')], inProject).status
    : spawnSync(`npm ${command}`, { ...inProject, shell: true }).status;
}
