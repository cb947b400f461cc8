import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { realpath, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { textDigest } from './digest.ts';
import { privateFolder } from './private-folder.ts';

/** The lock that makes this process the only program in a project folder. It ends with the process. */
export interface ProjectLock {
  /**
   * To be called when the window is closed. From now on, a second start waits until the process has ended. When that takes
   * too long, it fails with the text from `delay`, or with a general one.
   */
  windowClosed(delay: () => string | undefined): void;
  release(): Promise<void>;
}

const ON_WINDOWS = process.platform === 'win32';
const ANSWER = 'seen';
const ANSWER_LIMIT_MS = 2_000;
/** The last program may still be busy with the cleanup after an update. This is longer than the cleanup can take. */
const START_LIMIT_MS = 25_000;
const SQLITE_BUSY = 5;
const NOT_ENDED = '上一次打开的软件还没有退出，请稍后再试。仍然打不开时，请在任务管理器中结束它';

/**
 * Locks a project folder for this process. When another process has the lock, it gets a call of its `onSecond`, and the
 * result is null. Fails when that process doesn't answer.
 */
export async function lockProject(root: string, onSecond: () => void): Promise<ProjectLock | null> {
  const address = await callAddress(root);
  const deadline = Date.now() + START_LIMIT_MS;
  let delay = '';
  do {
    const lock = tryLock(root);
    if (lock) return answerCalls(address, lock, onSecond);
    const answer = await callFirst(address);
    if (answer === ANSWER) return null;
    delay = answer;
    // The other process is starting or ending. With random pauses, two starts don't block each other again.
    await pause(50 + Math.random() * 100);
  } while (Date.now() < deadline);
  throw new Error(delay || NOT_ENDED);
}

/** Node has no file locks, but SQLite has. The system removes them when the process ends, even when it is killed. */
function tryLock(root: string): DatabaseSync | null {
  mkdirSync(join(root, 'runtime'), { recursive: true });
  const lock = new DatabaseSync(join(root, 'runtime', 'instance.lock'));
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null;
    throw error;
  }
}

async function answerCalls(address: string, lock: DatabaseSync, onSecond: () => void): Promise<ProjectLock> {
  let answer = () => {
    onSecond();
    return ANSWER;
  };
  const server = createServer(caller => {
    caller.on('error', () => {});
    caller.write(answer());
    caller.destroySoon();
  });
  server.unref();
  try {
    if (!ON_WINDOWS) await rm(address, { force: true });
    await once(server.listen(address), 'listening');
  } catch (error) {
    lock.close();
    throw error;
  }
  return {
    windowClosed(delay) {
      answer = () => delay() ?? '';
    },
    // In this order: when a second start gets no answer, it then gets the lock at its next try.
    async release() {
      await server[Symbol.asyncDispose]();
      lock.close();
    },
  };
}

/** Calls the process that has the lock. Returns its answer, or an empty text without one. */
function callFirst(address: string): Promise<string> {
  return new Promise(resolve => {
    let answer = '';
    const call = connect(address).setEncoding('utf8');
    call.setTimeout(ANSWER_LIMIT_MS, () => call.destroy());
    call.on('data', text => {
      answer += text;
    });
    call.on('error', () => {});
    call.on('close', () => resolve(answer));
  });
}

/** Outside Windows, a socket is a file. It is in the user's private folder, so that no other user can replace it. */
async function callAddress(root: string): Promise<string> {
  const project = textDigest(await realpath(root)).slice(0, 16);
  return ON_WINDOWS ? `\\\\.\\pipe\\vendara-${project}` : join(await privateFolder(), `${project}.sock`);
}
