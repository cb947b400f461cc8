import { spawnSync } from 'node:child_process';
import { findBrowser } from '../platform/desktop/find-browser.ts';

/** A package of the system's package manager, and a check whether it is installed. */
interface Need {
  package: string;
  present(): boolean;
}

const WINDOW: Need[] = [
  { package: 'chromium', present: hasBrowser },
  { package: 'fontconfig', present: () => onPath('fc-list') },
  { package: 'fonts-noto-cjk', present: () => output('fc-list', [':lang=zh']) !== '' },
];
const VIRTUAL_DISPLAY: Need[] = [
  { package: 'xvfb', present: () => onPath('Xvfb') },
  { package: 'openbox', present: () => onPath('openbox') },
];

/** Installs the missing packages that the window needs. */
export function installWindowPackages(options: { virtualDisplay: boolean }): void {
  if (process.platform !== 'linux') return;
  installMissing(options.virtualDisplay ? [...WINDOW, ...VIRTUAL_DISPLAY] : WINDOW);
}

/** Without root rights, it only prints the command. */
export function installMissing(needs: Need[]): void {
  const missing = needs.filter(need => !need.present()).map(need => need.package);
  if (missing.length === 0) return;
  const command = `apt-get install -y --no-install-recommends ${missing.join(' ')}`;
  if (process.getuid?.() !== 0 || !onPath('apt-get')) {
    console.error(`This machine lacks ${missing.join(', ')}. On Debian or Ubuntu: sudo ${command}`);
    // The window also opens without fonts.
    if (missing.some(name => !name.startsWith('font'))) process.exit(1);
    return;
  }
  console.log(`Installing ${missing.join(', ')}…`);
  run('apt-get', ['update', '-qq']);
  run('apt-get', command.split(' ').slice(1));
}

function hasBrowser(): boolean {
  try {
    findBrowser();
    return true;
  } catch {
    // When the chosen browser doesn't exist, the program itself reports it.
    return Boolean(process.env.VENDARA_BROWSER);
  }
}

function run(command: string, parameters: string[]): void {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const { status, stdout, stderr } = spawnSync(command, parameters, { env, encoding: 'utf8' });
  if (status !== 0) throw new Error(`${command} ${parameters.join(' ')} failed:\n${stdout}${stderr}`);
}

function output(command: string, parameters: string[]): string {
  return spawnSync(command, parameters, { encoding: 'utf8' }).stdout?.trim() ?? '';
}

export function onPath(program: string): boolean {
  return output('which', [program]) !== '';
}
