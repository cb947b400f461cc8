import { spawnSync } from 'node:child_process';

/** Installs the packages of the lock file for 64-bit Windows, whatever system this is. */
export function installWindowsPackages(folder: string, option = ''): void {
  const { status, stderr } = spawnSync(
    `npm ci --os=win32 --cpu=x64 --ignore-scripts --no-fund --no-audit ${option}`,
    { cwd: folder, encoding: 'utf8', shell: true },
  );
  if (status !== 0) throw new Error(`The packages for Windows could not be installed:\n${stderr}`);
}
