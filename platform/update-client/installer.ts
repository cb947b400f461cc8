import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { DISK_FULL } from '../../contract/recognized-messages.ts';
import { fileDigests } from '../digest.ts';
import { isDiskFull } from '../failure.ts';
import { removeIfPresent } from '../files.ts';
import type { ExpectedFile } from './feed.ts';

/** Saves the downloaded installer. If its size or digest is wrong, the file is removed again. */
export async function saveInstaller(
  pieces: AsyncIterable<Buffer>,
  path: string,
  { size, sha256 }: ExpectedFile,
  onProgress: (percent: number) => void,
): Promise<void> {
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, checked(), { mode: 0o700 });
  } catch (error) {
    await removeIfPresent(path).catch(() => {});
    if (!(error as NodeJS.ErrnoException).syscall) throw error;
    const reason = isDiskFull(error) ? DISK_FULL : '文件无法写入';
    throw new Error(`更新没有下载完成：${reason}`, { cause: error });
  }

  async function* checked(): AsyncGenerator<Buffer> {
    const digest = createHash('sha256');
    let received = 0;
    let reported = 0;
    for await (const piece of pieces) {
      received += piece.length;
      if (received > size) throw wrongFile();
      digest.update(piece);
      yield piece;
      const percent = (received / size) * 100;
      if (percent < reported + 1) continue;
      reported = percent;
      onProgress(percent);
    }
    if (received < size || digest.digest('hex') !== sha256) throw wrongFile();
  }
}

/**
 * Checks the installer's digest again and starts it. It waits until this program has ended, because Windows replaces no
 * running program. Then it installs into `root` and starts the program again.
 */
export async function startInstaller(path: string, { sha256 }: ExpectedFile, root: string): Promise<void> {
  const [digest] = await fileDigests([path]).catch(blocked);
  if (digest !== sha256) {
    await removeIfPresent(path).catch(() => {});
    throw wrongFile();
  }
  const args = ['--root', root, '--wait-for-process', String(process.pid), '--restart'];
  try {
    const installer = spawn(path, args, { detached: true, stdio: 'ignore' });
    await once(installer, 'spawn');
    installer.unref();
  } catch (error) {
    blocked(error);
  }
}

function blocked(cause: unknown): never {
  throw new Error('安装程序不能启动，可能被安全软件拦截。请重新检查并下载更新', { cause });
}

function wrongFile(): Error {
  return new Error('更新文件与发布的不一致，请重新检查更新');
}
