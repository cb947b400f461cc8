import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import { capability } from '../sop-seedream-flash.ts';
import type { ImageTransport } from '../transport.ts';

/** Everything that a simulation leaves lies in this folder below the project root. */
export const SIMULATION_FOLDER = 'runtime/image-simulation';

export const endpoint = `${capability.base_url}${capability.endpoint_path}`;

/** Its file switches the test mode on. */
export const markerFile = (root: string) => join(root, 'marketing-test-mode.json');
/** What every simulated request answers. */
export const fixtureFile = (root: string) => join(root, SIMULATION_FOLDER, 'image-provider-test/input.png');
export const logFile = (root: string) => join(root, SIMULATION_FOLDER, 'image-provider-log/requests.jsonl');

/** Answers image requests with the test image. Nothing leaves this computer. */
export function create({ root }: { root: string }): ImageTransport {
  if (!existsSync(markerFile(root))) throw refuse('图片模拟服务需要marketing-test-mode.json');
  if (!existsSync(fixtureFile(root))) throw refuse('图片模拟服务缺少测试图片fixture');
  return async (_, options) => {
    const body: unknown = JSON.parse(String(options?.body));
    const { model } = isRecord(body) ? body : {};
    const b64_json = await readFile(fixtureFile(root), 'base64');
    return Response.json({ model, data: [{ b64_json }] });
  };
}
