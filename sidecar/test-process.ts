/*
 * Runs the sidecar program as a child process and talks to it over its standard streams, one JSON
 * object per line. A request leaves a resolver in a map under its id, and the reader of the
 * child's output hands each reply to the resolver with that id. Roots in use are shared by the
 * whole module, so the cleanup after a test can tell whether another sidecar still works in the
 * same folder.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { CommandType, PayloadArguments, ResultOf } from '../contract/commands/index.ts';
import { lineReader } from '../platform/lines.ts';
import type { Script } from './protocol/script.ts';

const PROGRAM = fileURLToPath(new URL('main.ts', import.meta.url));
const CATEGORIES = fileURLToPath(new URL('../catalog/categories.json', import.meta.url));
const LONGEST_WAIT_MS = 20_000;

/** The roots in which sidecars work, one entry for each sidecar. */
const rootsInUse: string[] = [];

type Reply = { request_id?: string; ok?: boolean; result?: unknown; error?: string; code?: string };

/** A new project root for one test. It is removed with the last sidecar that was started in it. */
export function testRoot(): string {
  return mkdtempSync(join(tmpdir(), 'vendara-sidecar-'));
}

export function writeIn(root: string, name: string, content: unknown): void {
  const file = join(root, name);
  // The name may contain folders, as in runtime/sidecar-script.json, and a new root has none of
  // them.
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

export function writeScript(root: string, script: Partial<Script>): void {
  writeIn(root, 'runtime/sidecar-script.json', script);
}

/** Starts the real program, and sends it requests as the host does. */
export function startSidecar(t: TestContext, root: string, env: NodeJS.ProcessEnv = {}) {
  const child = spawn(process.execPath, [PROGRAM], {
    cwd: root,
    env: { ...process.env, VENDARA_PROJECT_ROOT: root, VENDARA_CATEGORY_BUNDLE: CATEGORIES, ...env },
  });

  // A root with two sidecars is listed twice, so the first cleanup leaves one entry and the folder
  // stays.
  rootsInUse.push(root);

  const unanswered = new Map<string, (reply: Reply) => void>();
  /** Lines that answer no request. */
  const unsolicited: string[] = [];
  let errors = '';
  let count = 0;
  // A sidecar may end before it has read everything.
  child.stdin.on('error', () => {});
  child.stderr.setEncoding('utf8').on('data', text => {
    errors += text;
  });
  const output = lineReader(Number.POSITIVE_INFINITY);
  child.stdout.on('data', piece => {
    for (const line of output.read(piece)) {
      // A line that isn't JSON becomes an empty reply. Its id is then '', which no request has, so
      // the line ends up in unsolicited.
      const reply: Reply = line.startsWith('{') ? JSON.parse(line) : {};
      const answer = unanswered.get(reply.request_id ?? '');
      if (answer) answer(reply);
      else unsolicited.push(line);
    }
  });
  // The close event comes after the output streams have ended, so nothing more is read once this
  // resolves. The code is null when a signal ended the process.
  const exited = once(child, 'close').then(([code]) => code as number | null);
  t.after(async () => {
    child.kill();
    await exited;
    rootsInUse.splice(rootsInUse.indexOf(root), 1);
    if (!rootsInUse.includes(root)) rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });

  async function invoke<T extends CommandType>(
    type: T,
    ...[payload]: PayloadArguments<T>
  ): Promise<ResultOf<T>> {
    const { promise, resolve } = Promise.withResolvers<Reply>();
    const request_id = `t${++count}`;
    // Registered before the request is written, so the reply finds its resolver.
    unanswered.set(request_id, resolve);
    child.stdin.write(`${JSON.stringify({ request_id, type, payload })}\n`);
    const { ok, result, error, code } = await promise;
    if (!ok) throw Object.assign(new Error(error), { code });
    return result as ResultOf<T>;
  }

  return {
    invoke,
    // Adds no line break, so a test can also send a broken or partial line.
    write: (text: string) => child.stdin.write(text),
    unsolicited,
    // A function, because the text is replaced with each piece and a plain property would keep the
    // first value.
    errors: () => errors,
    exited,
    /** Ends the input and returns the exit code. */
    end: () => {
      child.stdin.end();
      return exited;
    },
  };
}

/** What `find` gives, as soon as there is something. */
export async function until<T>(find: () => T | Promise<T>): Promise<Exclude<T, false | null | undefined>> {
  const deadline = Date.now() + LONGEST_WAIT_MS;
  for (;;) {
    const found = await find();
    // Any falsy result, 0 and '' included, means another look.
    if (found) return found as Exclude<T, false | null | undefined>;
    if (Date.now() > deadline) throw new Error(`not within ${LONGEST_WAIT_MS} ms: ${find}`);
    await pause(20);
  }
}
