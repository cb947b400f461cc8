import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, mkdirSync, openSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { installMissing, onPath } from '../system-packages.ts';

/** Wine runs Windows programs. This release has version 10. Earlier versions can't run the program's Node. */
const RELEASE = 'trixie';
const PACKAGES = ['wine', 'wine64', 'locales', 'unzip'];

/**
 * Runs the script `$3` in the Debian in `$1`. There the folder `$2` is `/w`. Everything that the script has started
 * ends with it.
 */
const ENTER = `
  mount --bind "$2" "$1/w" && mount -t proc proc "$1/proc" && mount --rbind /dev "$1/dev" &&
  exec chroot "$1" env -i HOME=/w/home XDG_RUNTIME_DIR=/tmp PATH=/usr/bin:/bin LANG=zh_CN.UTF-8 WINEDEBUG=-all \\
    bash -c "cd /w; $3"`;

export interface Wine {
  /** The folder that Windows programs see as `C:`. */
  drive: string;
  /** Starts a shell script in the folder. The output goes to a file, because Node can't write to a pipe in Wine. */
  start(script: string, output: string): ChildProcess;
  /** The same until its end. Returns whether it has succeeded. */
  run(script: string, output: string): Promise<boolean>;
}

/** Opens a new Windows with a Chinese user, for the programs in a folder. */
export async function openWine(folder: string): Promise<Wine> {
  const debian = installDebian();
  mkdirSync(join(folder, 'home'), { recursive: true });
  const wine: Wine = {
    drive: join(folder, 'home', '.wine', 'drive_c'),
    start(script, output) {
      const file = openSync(output, 'w');
      const isolated = ['--mount', '--pid', '--fork', '--kill-child'];
      const child = spawn('unshare', [...isolated, 'bash', '-c', ENTER, 'wine', debian, folder, script], {
        stdio: ['ignore', file, file],
      });
      closeSync(file);
      process.once('exit', () => child.kill());
      return child;
    },
    async run(script, output) {
      const [code] = await once(wine.start(script, output), 'exit');
      return code === 0;
    },
  };
  if (!(await wine.run('wineboot --init && wineserver --wait', join(folder, 'wine.txt')))) {
    throw new Error(`Wine has not started. Its output is in ${folder}`);
  }
  return wine;
}

/** The Debian stays for the next time. */
function installDebian(): string {
  const debian = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'vendara', `wine-${RELEASE}`);
  if (existsSync(debian)) return debian;
  if (process.getuid?.() !== 0 || !onPath('apt-get')) {
    throw new Error('Trying the Windows program needs root rights on Debian or Ubuntu');
  }
  installMissing([{ package: 'mmdebstrap', present: () => onPath('mmdebstrap') }]);
  console.log('Installing a small Debian with Wine…');
  const unfinished = `${debian}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(dirname(debian), { recursive: true });
  const chinese = 'chroot "$1" localedef -i zh_CN -f UTF-8 zh_CN.UTF-8';
  const options = ['--quiet', '--variant=apt', `--include=${PACKAGES}`, `--customize-hook=${chinese}`];
  const { status, stderr } = spawnSync('mmdebstrap', [...options, RELEASE, unfinished], { encoding: 'utf8' });
  if (status !== 0) throw new Error(`Debian could not be installed:\n${stderr}`);
  mkdirSync(join(unfinished, 'w'));
  renameSync(unfinished, debian);
  return debian;
}
