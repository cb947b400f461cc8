import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { CommandType, Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/drafts.ts';
import type { JobView } from '../../contract/jobs.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { Script } from '../../sidecar/protocol/script.ts';
import { testRoot, writeScript } from '../../sidecar/test-process.ts';
import type { Confirmation } from '../collaborators.ts';
import { neighboursNotOpenYet } from '../not-open-yet.ts';
import type { Router } from '../router/index.ts';
import { createSidecar } from '../sidecar/index.ts';
import { createService } from './index.ts';

const PROGRAM = fileURLToPath(new URL('../..', import.meta.url));
/** One pixel is an image, too. */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

/** Stands between the jobs and their sidecar. */
export type Between = (invoke: Router['invoke']) => (type: CommandType, payload: Payload) => Promise<unknown>;

/** The jobs in a project folder of their own, which goes with the test. */
export async function openService(t: TestContext, between?: Between) {
  const root = testRoot();
  const service = await startService(root, between);
  t.after(async () => {
    await service.end();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return service;
}

/** The jobs on the real local sidecar. */
export async function startService(root: string, between: Between = invoke => invoke as never) {
  const sidecar = createSidecar({
    root,
    program: PROGRAM,
    resources: join(PROGRAM, 'resources'),
    packaged: false,
    machineId: () => 'test',
    recoveryFaults: false,
    log: () => {},
    post: () => {},
    handlers: {
      'multi_link.image_request': async () => {},
      'multi_link.sku_preview_request': async () => {},
      'commander.desktop_action': async () => {},
    },
  });
  writeScript(root, { step_ms: 1 });

  const questions: Confirmation[] = [];
  const seller = { answer: async (): Promise<boolean> => true };
  const invoke = ((type: string, payload = {}) => sidecar.invoke(type, payload)) as Router['invoke'];
  const open = () =>
    createService({
      root,
      version: '1.0.0',
      invoke: between(invoke) as Router['invoke'],
      preparation: neighboursNotOpenYet.preparation,
      sources: neighboursNotOpenYet.sources,
      confirm(question) {
        questions.push(question);
        return seller.answer();
      },
    });
  const service = await open();

  const route = <T = JobView>(method: string, path: string, body = {}) =>
    service.route(method, `/api/v1/${path}`, body) as Promise<T>;

  /** A job whose listing is complete, made from a folder of images. */
  async function imported(request: string): Promise<JobView> {
    const job = await route('POST', 'listing-jobs', { external_request_id: request, schema_version: 1 });
    return route('PUT', `listing-jobs/${job.id}/materials`, deliver(job));
  }

  async function checked(request: string): Promise<JobView> {
    const { id, revision } = await imported(request);
    await route('POST', `listing-jobs/${id}/check`, { revision });
    return route('GET', `listing-jobs/${id}`);
  }

  /** Waits until a publication has come to an end, good or bad. */
  async function settled(id: string): Promise<JobView> {
    for (;;) {
      // A sidecar that dies takes this question along.
      const job = await route('GET', `listing-jobs/${id}`).catch(() => null);
      if (job && job.state !== 'executing') return job;
      await pause(10);
    }
  }

  return {
    root,
    service,
    /** The same jobs, as the next start finds them. */
    reopen: open,
    invoke,
    route,
    questions,
    seller,
    script: (script: Partial<Script>) => writeScript(root, { step_ms: 1, ...script }),
    /** How often the sidecar was asked for something. */
    sent: (type: string) => sidecarRequests(root, type).length,
    imported,
    checked,
    settled,
    end: () => sidecar.end({ force: true }),
  };
}

/** What the sidecar was asked, one payload a request. */
export function sidecarRequests(root: string, type: string): Payload[] {
  return readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8')
    .split('\n')
    .filter(line => line.includes(`"type":"${type}"`))
    .map(line => JSON.parse(line).payload);
}

/** Puts images into a job's folder, as a client does, and answers what the client sends with them. */
export function deliver({
  materials_directory = '',
  revision,
}: Pick<JobView, 'materials_directory' | 'revision'>) {
  const files = ['主图/1.png', '主图/2.png', '详情图/1.png', 'SKU/蓝色.png'];
  const assets = files.map(path => {
    const image = Buffer.concat([PIXEL, Buffer.from(path)]);
    mkdirSync(join(materials_directory, path, '..'), { recursive: true });
    writeFileSync(join(materials_directory, path), image);
    return { path, sha256: bytesDigest(image) };
  });
  return { revision, form: FORM, assets, sku_images: { s1: 'SKU/蓝色.png' } };
}

const FORM: DraftForm = {
  title: '折叠收纳箱家用大容量衣物整理箱',
  store_id: 'recstore01',
  store_ids: ['recstore01'],
  publish_date: '2099-12-31',
  category1: '家居日用',
  category2: '收纳整理',
  category3: '收纳箱',
  spec1: '颜色分类',
  spec2: '规格',
  attributes: [{ name: '材质', value: '塑料' }],
  skus: [{ id: 's1', code: '', value1: '蓝色', value2: '大号', price: 39.9, stock: 100, image: '' }],
};
