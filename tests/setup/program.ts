import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureLocalPaths, findPaths } from '../../host/paths.ts';
import { openHost } from '../../host/program.ts';
import type { RunningHost } from '../../host/start.ts';
import { createStartupLog } from '../../host/startup-log.ts';

/** The whole program with a project folder of its own. */
export interface OpenProgram extends RunningHost {
  root: string;
  /** What the start-up log holds. */
  log(): string;
  /** Sets the local sidecar's switches. */
  script(switches: object): void;
  /** Ends the program and removes its folder. */
  end(): Promise<void>;
}

export function projectFolder(): string {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  // What the program keeps for its user outside the project stays in the test's own folder, too.
  process.env.XDG_CONFIG_HOME = join(root, 'user');
  return root;
}

export async function openProgram(root = projectFolder()): Promise<OpenProgram> {
  const paths = { ...findPaths(), root };
  ensureLocalPaths(paths);
  const logs = join(root, 'runtime', 'logs');
  const host = await openHost(paths, createStartupLog(logs));
  return {
    ...host,
    root,
    log: () => readFileSync(join(logs, 'startup.log'), 'utf8'),
    script: switches => writeFileSync(join(root, 'runtime', 'sidecar-script.json'), JSON.stringify(switches)),
    async end() {
      host.close();
      await host.ended;
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
