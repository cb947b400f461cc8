import childProcess from 'node:child_process';
import { EventEmitter } from 'node:events';
import filesAtOnce, { lstatSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import { mock, type TestContext } from 'node:test';

// What tests need to run on Windows, and to show on other systems what happens there.

/**
 * From now on, Node.js runs each started program as a script. So a test can write a program that stands in for another
 * one. Windows itself starts no scripts.
 */
export function runProgramsAsScripts(): void {
  const { spawn } = childProcess;
  mock.method(childProcess, 'spawn', (program: string, args: string[], options: object) =>
    spawn(process.execPath, [program, ...args], options),
  );
  syncBuiltinESMExports();
}

/** Windows encrypts with PowerShell, and Wine has none. From now on, encrypted values are the same as plain ones there. */
export function encryptWithoutPowerShell(): void {
  if (process.platform !== 'win32') return;
  const { spawn } = childProcess;
  mock.method(childProcess, 'spawn', (program: string, parameters: string[], options: object) =>
    program.endsWith('powershell.exe') ? openEcho() : spawn(program, parameters, options),
  );
  syncBuiltinESMExports();
}

/** Stands in for a program that returns what it gets, and the mark of the end. Real ones would take most of a test's time. */
function openEcho() {
  const stdin = new PassThrough();
  const stdout = Readable.from(echo(stdin));
  const program = Object.assign(new EventEmitter(), { stdin, stdout });
  stdout.once('close', () => program.emit('close', 0));
  return program;
}

async function* echo(sent: Readable): AsyncGenerator<unknown> {
  yield* sent;
  yield '.';
}

/** As long as `blocked` returns true, files with this name can't be read. Other programs block files in this way. */
export function blockFile(t: TestContext, name: string, blocked: () => boolean): void {
  const refuse = (path: unknown) => {
    if (String(path).endsWith(name) && blocked()) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  };
  for (const method of ['open', 'readFile'] as const) {
    const work = fs[method] as (path: string, ...more: unknown[]) => Promise<unknown>;
    t.mock.method(fs, method, async (path: string, ...more: unknown[]) => {
      refuse(path);
      return work(path, ...more);
    });
  }
  const { readFileSync } = filesAtOnce;
  t.mock.method(filesAtOnce, 'readFileSync', (...parameters: Parameters<typeof readFileSync>) => {
    refuse(parameters[0]);
    return readFileSync(...parameters);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

/** Why tests with links are skipped. On Windows, not every user can make links, and Wine makes none at all. */
export const noLinks = !canMakeLinks() && 'no links can be made here';

function canMakeLinks(): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'links-'));
  const link = join(folder, 'link');
  try {
    writeFileSync(join(folder, 'file'), '');
    symlinkSync(join(folder, 'file'), link);
    return lstatSync(link).isSymbolicLink();
  } catch {
    return false;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
