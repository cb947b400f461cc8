import { join } from 'node:path';

/** The operating system. Normally this is `process`. Tests use another one. */
export interface System {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

/** The full path of a tool in the Windows system folder. Without it, another program of the same name could run. */
export function windowsTool({ env }: System, ...path: string[]): string | undefined {
  const folder = env.SystemRoot || env.SYSTEMROOT;
  return folder && join(folder, 'System32', ...path);
}
