import { join } from 'node:path';
import { readJson } from '../../../platform/files.ts';
import { ProviderError } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';

/** Everything that a simulation leaves lies in this folder below the project root. */
export const SIMULATION_FOLDER = 'runtime/image-simulation';

/** This file switches the test mode on. */
export const markerFile = (root: string) => join(root, 'marketing-test-mode.json');

const LARGEST_MARKER = 1024 * 1024;

export async function isTestMode(root: string): Promise<boolean> {
  const marker = await readJson(markerFile(root), { limit: LARGEST_MARKER }).catch(() => undefined);
  return marker !== undefined;
}

/** The content of a request. It must be a POST request with JSON. */
export async function sentJson(
  { method, body }: Parameters<ImageTransport>[1] = {},
  otherMethod = '图片模拟服务只接受POST请求',
): Promise<unknown> {
  if (method?.toUpperCase() !== 'POST') throw notSent(otherMethod);
  try {
    return JSON.parse(await new Response(body).text());
  } catch {
    throw notSent('图片模拟服务收到的内容不是有效的JSON');
  }
}

/** Nothing was sent and nothing was paid, so the same request can be tried again. */
export function notSent(message: string): ProviderError {
  return new ProviderError(message, 'PROVIDER_NOT_SUBMITTED');
}
