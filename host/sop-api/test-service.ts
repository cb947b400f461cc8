import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { CommandType, Payload } from '../../contract/commands/index.ts';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { openChannels } from '../../images/channels/index.ts';
import { create as createSets } from '../../images/oneclick/index.ts';
import type { ImageProduction } from '../../images/providers/multi-link-image-provider/order-types.ts';
import { bytesDigest } from '../../platform/digest.ts';
import type { Script } from '../../sidecar/protocol/script.ts';
import { testRoot, writeScript } from '../../sidecar/test-process.ts';
import { READY_FORM, READY_SKU } from '../../workbench/preparation/test-product.ts';
import type { Confirmation } from '../collaborators.ts';
import type { Router } from '../router/index.ts';
import { createSidecar } from '../sidecar/index.ts';
import { createService } from './index.ts';
import type { PublishStep } from './publish-from-page.ts';
import type { Service } from './service.ts';

const PROGRAM = fileURLToPath(new URL('../..', import.meta.url));
/** An image with one pixel. */
export const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

/** Changes how requests go from the jobs to the sidecar. */
export type Between = (invoke: Router['invoke']) => (type: CommandType, payload: Payload) => Promise<unknown>;

/** In place of those that the program doesn't have yet. They may need the project root. */
export type Modules = OwnModules | ((root: string) => OwnModules);
type OwnModules = Partial<Pick<Service, 'oneclick'>>;

/** The jobs in a new project folder. It is removed after the test. */
export async function openService(t: TestContext, between?: Between, modules?: Modules) {
  const root = testRoot();
  const service = await startService(root, between, modules);
  t.after(async () => {
    await service.end();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return service;
}

/** The jobs with the real local sidecar. */
export async function startService(
  root: string,
  between: Between = invoke => invoke as never,
  modules: Modules = {},
) {
  const sidecar = createSidecar({
    root,
    program: PROGRAM,
    resources: join(PROGRAM, 'resources'),
    packaged: false,
    machineId: () => 'test',
    recoveryFaults: () => false,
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
      channels: openChannels({ root, state: join(root, 'runtime') }),
      oneclick: testSets(root),
      ...(typeof modules === 'function' ? modules(root) : modules),
      confirm(question) {
        questions.push(question);
        return seller.answer();
      },
    });
  let service = await open();

  const route = <T = JobView>(method: string, path: string, body = {}) =>
    service.route(method, `/api/v1/${path}`, body) as Promise<T>;

  /** A job with images and a complete form. */
  async function imported(request: string): Promise<JobView> {
    const job = await route('POST', 'listing-jobs', { external_request_id: request, schema_version: 1 });
    return route('PUT', `listing-jobs/${job.id}/materials`, deliver(job));
  }

  async function checked(request: string): Promise<JobView> {
    const { id, revision } = await imported(request);
    await route('POST', `listing-jobs/${id}/check`, { revision });
    return route('GET', `listing-jobs/${id}`);
  }

  /** Waits until a publication has ended or failed. */
  async function settled(id: string): Promise<JobView> {
    for (;;) {
      // This request fails when the sidecar ends meanwhile.
      const job = await route('GET', `listing-jobs/${id}`).catch(() => null);
      if (job && job.state !== 'executing') return job;
      await pause(10);
    }
  }

  return {
    root,
    service,
    /** Goes on with the same jobs in a new service, as the next start of the program does. */
    async restart() {
      service = await open();
    },
    invoke,
    route,
    /** The same request from another program. */
    routeProgram: <T = JobView>(method: string, path: string, body = {}) =>
      service.answerProgram(method, `/api/v1/${path}`, body) as Promise<T>,
    /** Waits until nobody works on a job any more. */
    async idle() {
      while (service.openWork() > 0) await pause(20);
    },
    attach: (id: string, body: Payload, files: string[]) => service.attach(id, body, files),
    publish: (step: PublishStep, draft: string) => service.publishDraft(step, draft),
    questions,
    seller,
    script: (script: Partial<Script>) => writeScript(root, { step_ms: 1, ...script }),
    /** How many requests of this type the sidecar got. */
    sent: (type: string) => sidecarRequests(root, type).length,
    imported,
    checked,
    settled,
    end: () => sidecar.close(),
  };
}

/** The payloads of all requests of one type that the sidecar got. */
export function sidecarRequests(root: string, type: string): Payload[] {
  return readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8')
    .split('\n')
    .filter(line => line.includes(`"type":"${type}"`))
    .map(line => JSON.parse(line).payload);
}

/** Puts images into a job's folder, as a client does. Returns the request that the client sends after that. */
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

/** For products that start without a reference. */
export async function noReference(): Promise<never> {
  throw new Error('No page is read here');
}

/** A listing with one SKU that has everything but images. */
export const FORM: DraftForm = {
  ...READY_FORM,
  title: '折叠收纳箱家用大容量衣物整理箱',
  skus: [{ ...READY_SKU, image: '' }],
};

/** Nothing is made with one click here. Tests that want it bring a service for it. */
function testSets(root: string) {
  const channels = { list: async () => [], hasKey: () => false };
  const production = {} as ImageProduction;
  return createSets({
    root,
    state: join(root, 'runtime'),
    production,
    channels,
    hasTextKey: async () => false,
    forbiddenIn: () => '',
  });
}
