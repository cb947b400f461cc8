import { readdirSync, readFileSync } from 'node:fs';

/** The process id of the sidecar that a program has started; without another one, this process. */
export function sidecarProcess(program = process.pid): number {
  for (const name of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    const found = describe(name);
    if (found?.parent === program && found.command.includes('sidecar/main.ts')) return Number(name);
  }
  throw new Error('No sidecar is running');
}

function describe(pid: string): { parent: number; command: string } | undefined {
  try {
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    const parent = /^PPid:\s*(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1];
    return { parent: Number(parent), command };
  } catch {
    // The process has ended meanwhile.
    return undefined;
  }
}
