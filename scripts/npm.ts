import { spawnSync } from 'node:child_process';

/** Installs the packages of the lock file for 64-bit Windows, whatever system this is. */
export function installWindowsPackages(folder: string, ...options: string[]): void {
  const target = ['--os=win32', '--cpu=x64', '--ignore-scripts'];
  const npm = process.env.npm_execpath;
  const [command, first] = npm ? [process.execPath, [npm]] : ['npm', []];
  const { status, stderr } = spawnSync(
    command,
    [...first, 'ci', ...target, ...options, '--no-fund', '--no-audit'],
    { cwd: folder, encoding: 'utf8', shell: !npm && process.platform === 'win32' },
  );
  if (status !== 0) throw new Error(`The packages for Windows could not be installed:\n${stderr}`);
}
