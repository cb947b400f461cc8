import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readIfPresent, readJson, removeIfPresent } from '../../../platform/files.ts';
import { ProviderError } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';

/** Everything that a simulation leaves lies in this folder below the project root. */
export const SIMULATION_FOLDER = 'runtime/image-simulation';

/** What every simulated request answers. */
export const fixtureFile = (root: string) => join(root, SIMULATION_FOLDER, 'image-provider-test/input.png');

/** This file switches the test mode on. */
export const markerFile = (root: string) => join(root, 'marketing-test-mode.json');

/** The marker that the switch for a simulation puts there. A test edition for one store has another one. */
export const SIMULATION_MARKER = '{ "image_simulation": true }\n';
/** The same before it said whose it is. Together with it, the switch has always put the test image there. */
const FIRST_MARKER = '{}\n';

const LARGEST_MARKER = 1024 * 1024;

export async function isTestMode(root: string): Promise<boolean> {
  const marker = await readJson(markerFile(root), { limit: LARGEST_MARKER }).catch(() => undefined);
  return marker !== undefined;
}

/** Ends the test mode that a simulation has switched on. That of a test edition stays. */
export async function leaveSimulation(root: string): Promise<void> {
  const marker = String(await readIfPresent(markerFile(root)));
  const isOwn = marker === SIMULATION_MARKER || (marker === FIRST_MARKER && existsSync(fixtureFile(root)));
  if (isOwn) await removeIfPresent(markerFile(root));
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
