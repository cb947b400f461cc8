import { existsSync } from 'node:fs';
import { readIfPresent, removeIfPresent, replaceFile } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { decrypt, encrypt } from '../../platform/secrets.ts';

/** A key on disk. Only the user who stored it can read it. */
export interface KeyFile {
  exists(): boolean;
  /** Undefined when none is stored. */
  read(): Promise<string | undefined>;
  store(key: string): Promise<void>;
  remove(): Promise<void>;
}

/** Windows takes about a second to decrypt a key, and each image needs one. So this happens once for each content. */
const known = new Map<string, { bytes: Buffer; key: Promise<string> }>();

export function keyFile(path: string): KeyFile {
  return {
    exists: () => existsSync(path),
    async read() {
      const bytes = await readIfPresent(path);
      if (!bytes) return undefined;
      const last = known.get(path);
      if (last?.bytes.equals(bytes)) return last.key;
      const key = decrypt(bytes).catch(cause => {
        throw Object.assign(refuse('图片渠道的密钥无法读取，请在图片渠道里重新填写'), { cause });
      });
      known.set(path, { bytes, key });
      key.catch(() => known.delete(path));
      return key;
    },
    async store(key) {
      const bytes = await encrypt(key);
      await replaceFile(path, bytes);
      known.set(path, { bytes, key: Promise.resolve(key) });
    },
    remove() {
      known.delete(path);
      return removeIfPresent(path);
    },
  };
}

/** Other characters can't be sent. The error that says so would contain the key. */
export function isKey(value: unknown): value is string {
  return typeof value === 'string' && /^[!-~]+$/.test(value);
}
