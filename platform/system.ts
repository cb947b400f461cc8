import { join } from 'node:path';

/** The system under the program; `process` is one. Tests put another in its place. */
export interface System {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

/** The full path of a tool that Windows ships in its system folder, so that none of the same name runs in its place. */
export function windowsTool({ env }: System, ...path: string[]): string | undefined {
  const folder = env.SystemRoot || env.SYSTEMROOT;
  return folder && join(folder, 'System32', ...path);
}
