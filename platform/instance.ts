import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { realpath, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { textDigest } from './digest.ts';
import { privateFolder } from './private-folder.ts';

/** The right to be the only program that works in a project folder. It ends with the process at the latest. */
export interface Instance {
  /** The window is gone: another start waits for the release from now on, and no longer calls this one. */
  leave(): Promise<void>;
  release(): Promise<void>;
}

const ON_WINDOWS = process.platform === 'win32';
const SEEN = 'seen';
const ANSWER_TIME = 2_000;
/** Longer than the cleanup after an update may hold up the end of the program before. */
const PATIENCE = 25_000;
const SQLITE_BUSY = 5;

/**
 * Takes a project folder for this process. When another one has it, that one's `onSecond` is called and the
 * answer is null. Fails when another one has it and doesn't answer.
 */
export async function takeInstance(root: string, onSecond: () => void): Promise<Instance | null> {
  const address = await callAddress(root);
  const giveUp = Date.now() + PATIENCE;
  do {
    const lock = lockProject(root);
    if (lock) return answerCalls(address, lock, onSecond);
    if (await callFirst(address)) return null;
    // The other one is just starting or ending. Uneven pauses keep two starts from blocking each other again.
    await pause(50 + Math.random() * 100);
  } while (Date.now() < giveUp);
  throw new Error('上一次打开的程序还没有退出，请稍候再试；如仍无法打开，请在任务管理器中结束它');
}

/** SQLite's file lock is the one lock in Node that the system takes back however a process ends. */
function lockProject(root: string): DatabaseSync | null {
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

async function answerCalls(address: string, lock: DatabaseSync, onSecond: () => void): Promise<Instance> {
  const server = createServer(caller => {
    caller.on('error', () => {});
    caller.write(SEEN);
    caller.destroySoon();
    onSecond();
  });
  server.unref();
  try {
    if (!ON_WINDOWS) await rm(address, { force: true });
    await once(server.listen(address), 'listening');
  } catch (error) {
    lock.close();
    throw error;
  }
  const leave = () => server[Symbol.asyncDispose]();
  return {
    leave,
    // In this order: a caller that finds nobody listening any more gets the lock at its next try.
    async release() {
      await leave();
      lock.close();
    },
  };
}

/** Whether the other process has answered; the answer is all that passes between the two. */
function callFirst(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const call = connect(address);
    call.setTimeout(ANSWER_TIME, () => call.destroy());
    call.once('data', () => resolve(true));
    call.on('error', () => {});
    call.on('close', () => resolve(false));
  });
}

/** Elsewhere than on Windows a socket is a file: only in the user's own folder can nobody else put one there. */
async function callAddress(root: string): Promise<string> {
  const project = textDigest(await realpath(root)).slice(0, 16);
  return ON_WINDOWS ? `\\\\.\\pipe\\vendara-${project}` : join(await privateFolder(), `${project}.sock`);
}
