import { hash } from 'node:crypto';
import { imageFormat } from '../../../contract/images/formats.ts';
import { OBJECT_STORAGE } from '../../../contract/service-addresses.ts';
import type { ImageTransport } from '../transport.ts';
import { encoded, type Signer, scopeOf, signRequest, timeText } from './sign-request.ts';

export interface StorageOptions {
  bucket: string;
  region: string;
  keyId: string;
  secret: string;
  transport: ImageTransport;
}

/** One bucket of the object storage. Fails with a `StorageError`, and never tries again by itself. */
export interface StorageClient {
  exists(key: string): Promise<boolean>;
  /** Refused when there is an object already. */
  put(key: string, photo: StoredPhoto): Promise<void>;
  /** An address from which everybody can read the object for some time. */
  link(key: string, seconds: number): string;
}

/** A PNG or a JPEG. */
export interface StoredPhoto {
  bytes: Buffer<ArrayBuffer>;
  sha256: string;
}

export class StorageError extends Error {
  /** Undefined when no answer came. */
  readonly status?: number;
  /** Why no answer came. */
  readonly code?: string;

  constructor(message: string, { status, cause }: { status?: number; cause?: unknown }) {
    super(message, { cause });
    this.status = status;
    // An error of `fetch` has the reason in its cause.
    this.code = Object(Object(cause).cause).code;
  }
}

const ALGORITHM = 'TOS4-HMAC-SHA256';
/** Stands for the body in a signature. What is stored is compared by its digest in any case. */
const UNSIGNED = 'UNSIGNED-PAYLOAD';
const TIME_LIMIT_MS = 60_000;

export function makeStorageClient({ bucket, region, transport, ...key }: StorageOptions): StorageClient {
  const signer = (): Signer => ({
    ...key,
    algorithm: ALGORITHM,
    region,
    service: OBJECT_STORAGE.service,
    at: new Date(),
  });

  const addressOf = (object: string) =>
    new URL(`https://${OBJECT_STORAGE.hostOf(bucket, region)}/${object.split('/').map(encoded).join('/')}`);

  async function send(method: string, object: string, extra: RequestParts = {}): Promise<number> {
    const by = signer();
    const url = addressOf(object);
    const headers = { ...extra.signed, 'x-tos-date': timeText(by.at), 'x-tos-content-sha256': UNSIGNED };
    const { authorization } = signRequest(by, { method, url, headers, payload: UNSIGNED });
    const response = await transport(url, {
      method,
      headers: { ...headers, ...extra.headers, Authorization: authorization },
      body: extra.body,
      redirect: 'error',
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    }).catch(cause => {
      throw new StorageError('The object storage gave no answer', { cause });
    });
    await response.body?.cancel();
    return response.status;
  }

  return {
    async exists(object) {
      const status = await send('HEAD', object);
      if (status !== 404) requireSuccess(status);
      return status !== 404;
    },

    async put(object, { bytes, sha256 }) {
      const status = await send('PUT', object, {
        signed: { 'x-tos-forbid-overwrite': 'true', 'x-tos-meta-sha256': sha256 },
        headers: {
          'Content-Type': imageFormat(bytes)?.mime ?? '',
          'Content-MD5': hash('md5', bytes, 'base64'),
        },
        body: bytes,
      });
      requireSuccess(status);
    },

    link(object, seconds) {
      const by = signer();
      const url = addressOf(object);
      url.search = String(
        new URLSearchParams({
          'X-Tos-Algorithm': ALGORITHM,
          'X-Tos-Content-Sha256': UNSIGNED,
          'X-Tos-Credential': `${by.keyId}/${scopeOf(by)}`,
          'X-Tos-Date': timeText(by.at),
          'X-Tos-Expires': String(seconds),
          'X-Tos-SignedHeaders': 'host',
        }),
      );
      const { signature } = signRequest(by, { method: 'GET', url, payload: UNSIGNED });
      url.searchParams.append('X-Tos-Signature', signature);
      return url.href;
    },
  };
}

interface RequestParts {
  signed?: Record<string, string>;
  headers?: Record<string, string>;
  body?: Buffer<ArrayBuffer>;
}

function requireSuccess(status: number): void {
  if (status < 200 || status > 299)
    throw new StorageError(`The object storage answered ${status}`, { status });
}
