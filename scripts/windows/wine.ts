import { spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installMissing, onPath } from '../system-packages.ts';

const CACHE = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'vendara');

/** Wine runs Windows programs. This release has version 10. Earlier versions can't run the program's Node. */
const RELEASE = 'trixie';
const DEBIAN_KEYS = '/usr/share/keyrings/debian-archive-keyring.gpg';
/** The font is there because Chinese Windows has one, too. */
const PACKAGES = ['wine', 'wine64', 'locales', 'unzip', 'fonts-wqy-microhei'];

const PROJECT = fileURLToPath(new URL('../..', import.meta.url));

/**
 * Runs the script `$3` in the Debian in `$1`, with `$2` as the user's folder and this project in `/mnt`. Wine keeps the
 * connection to its server in `/tmp`, so each script has its own.
 */
const ENTER = `
  mount --bind "$2" "$1/root" && mount --bind "$4" "$1/mnt" && mount -t tmpfs tmpfs "$1/tmp" &&
  mount -t proc proc "$1/proc" && mount --rbind /dev "$1/dev" &&
  exec chroot "$1" env -i HOME=/root XDG_RUNTIME_DIR=/tmp PATH=/usr/bin:/bin LANG=zh_CN.UTF-8 WINEDEBUG=-all \\
    bash -c "$3"`;

/**
 * Node asks for the volume with each look at a file. Wine's mount manager answers that in a process of its own, which takes
 * longer than all the rest. Without it, there is one volume without a number.
 */
const NO_MOUNT_MANAGER =
  "wine reg add 'HKLM\\System\\CurrentControlSet\\Services\\MountMgr' /v Start /t REG_DWORD /d 4 /f";

/** The processes of a script see only each other, and end with it. */
const ISOLATED = ['--mount', '--pid', '--fork', '--kill-child'];

/** The exit code of a script whose server of Wine has crashed. Now and then, it does. */
export const SERVER_CRASHED = 99;

export interface Wine {
  /** The folder that Windows programs see as `C:`. */
  drive: string;
  /** Runs a shell script in this folder. Several can run at the same time. */
  run(script: string): Promise<Result>;
}

export interface Result {
  code: number;
  output: string;
}

/** Starts a new Windows with a Chinese user. */
export async function openWine(): Promise<Wine> {
  const debian = installDebian();
  const home = join(CACHE, 'windows');
  rmSync(home, { recursive: true, force: true });
  mkdirSync(home, { recursive: true });
  const { code, output } = await runIn(
    debian,
    home,
    `wineboot --init && ${NO_MOUNT_MANAGER} && wineserver --wait`,
  );
  if (code !== 0) throw new Error(`Wine has not started:\n${output}`);
  return {
    drive: join(home, '.wine', 'drive_c'),
    run: script => runIn(debian, home, guarded(`cd ~/.wine/drive_c && ${script}`)),
  };
}

/** Without their server, programs would wait for ever. So the script ends with it. */
function guarded(script: string): string {
  return `wineserver --persistent
    (wineserver --wait; exit ${SERVER_CRASHED}) &
    (${script}) &
    wait -n`;
}

/** Node can't write to a pipe in Wine. So its output goes to a file. */
async function runIn(debian: string, home: string, script: string): Promise<Result> {
  const path = join(home, `output-${randomUUID()}.txt`);
  const file = openSync(path, 'w');
  const command = [...ISOLATED, 'bash', '-c', ENTER, 'wine', debian, home, script, PROJECT];
  const child = spawn('unshare', command, { stdio: ['ignore', file, file] });
  closeSync(file);
  // It ignores other signals.
  const kill = () => child.kill('SIGKILL');
  process.once('exit', kill);
  const [code] = await once(child, 'exit');
  process.off('exit', kill);
  return { code, output: readFileSync(path, 'utf8') };
}

/** Installs a small Debian with Wine in a folder. It stays there for the next time. */
function installDebian(): string {
  const debian = join(CACHE, `wine-${RELEASE}`);
  // Each package has a folder there. One that was installed earlier may lack some.
  if (PACKAGES.every(name => existsSync(join(debian, 'usr/share/doc', name)))) return debian;
  if (process.getuid?.() !== 0 || !onPath('apt-get')) {
    console.error('This check needs root rights on Debian or Ubuntu, because it installs Wine.');
    process.exit(1);
  }
  installMissing([
    { package: 'mmdebstrap', present: () => onPath('mmdebstrap') },
    // Ubuntu doesn't know the keys of Debian's packages.
    { package: 'gpg', present: () => onPath('gpg') },
    { package: 'debian-archive-keyring', present: () => existsSync(DEBIAN_KEYS) },
  ]);
  console.log('Installing a small Debian with Wine…');
  const unfinished = `${debian}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(CACHE, { recursive: true });
  const chinese = 'chroot "$1" localedef -i zh_CN -f UTF-8 zh_CN.UTF-8';
  const options = ['--quiet', '--variant=apt', `--include=${PACKAGES}`, `--customize-hook=${chinese}`];
  const { status, stderr } = spawnSync('mmdebstrap', [...options, RELEASE, unfinished], { encoding: 'utf8' });
  if (status !== 0) throw new Error(`Debian could not be installed:\n${stderr}`);
  rmSync(debian, { recursive: true, force: true });
  renameSync(unfinished, debian);
  return debian;
}
