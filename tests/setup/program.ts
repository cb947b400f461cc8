import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { RunningHost } from '../../host/open-window.ts';
import { ensureLocalPaths, findPaths } from '../../host/paths.ts';
import { openHost } from '../../host/start-and-end.ts';
import { createStartupLog } from '../../host/startup-log.ts';
import { pageOf } from '../../platform/desktop/index.ts';
import type { Script } from '../../sidecar/protocol/script.ts';
import { writeScript } from '../../sidecar/test-process.ts';

/** The whole program, with a new project folder. */
export interface OpenProgram extends RunningHost {
  root: string;
  /** The page in its window, which begins at home. */
  homePage(): Promise<Page>;
  /** The content of the start-up log. */
  log(): string;
  /** Sets the local sidecar's switches. */
  script(switches: Partial<Script>): void;
  /** Ends the program and removes its folder. */
  end(): Promise<void>;
}

export function projectFolder(): string {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  // The program also has files outside the project. In a test, they are in the same folder.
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
    async homePage() {
      const page = await pageOf(host.window);
      await page.waitForSelector('main[data-action-page=home]');
      return page;
    },
    log: () => readFileSync(join(logs, 'startup.log'), 'utf8'),
    script: switches => writeScript(root, switches),
    async end() {
      host.close();
      await host.ended;
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
