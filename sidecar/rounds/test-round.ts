import { renameSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import type { RoundAction, RoundContent } from '../../contract/rounds/actions.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import type { SkuApplyRequest } from '../../contract/rounds/sku-texts.ts';
import type { MultiLinkPlanState, RoundComponent } from '../../contract/rounds/state.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { FORM, png, STORES, writeFiles } from '../drafts/test-draft.ts';
import { startSidecar, testRoot, until, writeIn } from '../test-process.ts';

const CLOCK = new URL('test-clock.ts', import.meta.url).href;

/** A line of the sidecar, which the host answers. */
export interface Line<Payload> {
  token: string;
  payload: Payload;
}
export type ImageLine = Line<RoundImageRequest>;

/** A published product, and a sidecar whose host is the test. */
export async function withProduct(t: TestContext, form: Partial<DraftForm> = {}) {
  const product = await withCommitted(t, form);
  await product.invoke('builder.authorize', { id: product.draft_id });
  return product;
}

/** The same before it may be published. */
export async function withCommitted(t: TestContext, form: Partial<DraftForm> = {}) {
  const root = testRoot();
  const sidecar = startSidecar(t, root, { NODE_OPTIONS: `--import=${CLOCK}` });
  /** Another product, with a photo of its own or the same one. */
  async function commit(form: Partial<DraftForm>, photo = 'main'): Promise<Draft> {
    const files = { '主图/1.png': png(photo), 'SKU/1.png': png('sku') };
    const folder = writeFiles(join(root, `素材-${photo}`), files);
    const { id } = await sidecar.invoke('builder.create', {});
    const { revision } = await sidecar.invoke('builder.import_folder', { id, folder });
    await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, ...form } });
    return sidecar.invoke('builder.commit', { id });
  }
  const draft = await commit(form);
  return {
    root,
    draft,
    draft_id: draft.id,
    parent_record_id: draft.steps?.product?.id ?? '',
    commit,
    invoke: sidecar.invoke,
    ...hostOf(t, root, sidecar),
  };
}

/** A round of this product, with what was begun in it. */
export async function withRound(
  t: TestContext,
  {
    link_count = 1,
    components = [],
    form,
  }: { link_count?: number; components?: RoundComponent[]; form?: Partial<DraftForm> } = {},
) {
  const product = await withProduct(t, form);
  const { act, parent_record_id } = product;
  const request = { parent_record_id, store_record_ids: STORES, link_count, request_key: 'first' };
  const { plan_id } = await act('v2_create', request);
  if (components.length > 0) await act('v2_generate', { plan_id, components });
  const link = { plan_id, link_id: 'link-1' };
  return { ...product, plan_id, link, slot: { ...link, slot_id: 'image-1' } };
}

/** The host's side of a sidecar, as the test plays it. */
function hostOf(t: TestContext, root: string, first: ReturnType<typeof startSidecar>) {
  let sidecar = first;
  let ahead = 0;
  let taken = 0;

  // biome-ignore lint/suspicious/noExplicitAny: each action has an answer of its own, which the test reads
  const send = (payload: object): Promise<any> => sidecar.invoke('tasks.multi_link', payload as never);
  const act = <A extends RoundAction>(action: A, content: RoundContent<A>) => send({ action, ...content });
  const lines = <Payload>(type: string): Line<Payload>[] =>
    sidecar.unsolicited.map(line => JSON.parse(line)).filter(line => line.type === type);
  const linesOfImages = () => lines<RoundImageRequest>('multi_link.image_request');

  return {
    act,
    send,
    /** The next requests for images. */
    async orders(count = 1): Promise<ImageLine[]> {
      await until(() => linesOfImages().length >= taken + count);
      taken += count;
      return linesOfImages().slice(taken - count, taken);
    },
    /** Those that nobody has taken yet, after the sidecar had time to send more. */
    async furtherOrders(): Promise<ImageLine[]> {
      await pause(1200);
      return linesOfImages().slice(taken);
    },
    async words(count = 1): Promise<Line<SkuApplyRequest>[]> {
      const read = () => lines<SkuApplyRequest>('multi_link.sku_preview_request');
      await until(() => read().length >= count);
      return read();
    },
    answer: ({ token, payload }: ImageLine, result: RoundImageResult) =>
      send({ action: 'v2_image_result', token, request_id: payload.request_id, result }),
    /** Answers with an image that is like no other one. */
    deliver({ token, payload }: ImageLine) {
      const { request_id } = payload;
      const bytes = png(request_id);
      const path = join(
        writeFiles(join(root, 'made'), { [`${request_id}.png`]: bytes }),
        `${request_id}.png`,
      );
      const asset = { path, sha256: bytesDigest(bytes), width: 1, height: 1 };
      return send({ action: 'v2_image_result', token, request_id, result: { state: 'completed', asset } });
    },
    async state(plan_id: string): Promise<MultiLinkPlanState> {
      return (await act('v2_state', { plan_id })).state;
    },
    /** The sidecar's clock goes ahead. */
    later(milliseconds: number) {
      ahead += milliseconds;
      writeIn(root, 'clock', String(ahead));
    },
    end: () => sidecar.end(),
    /** The seller can move the project folder meanwhile. */
    async restart(environment: NodeJS.ProcessEnv = {}, folder = root) {
      await sidecar.end();
      if (folder !== root) renameSync(root, folder);
      sidecar = startSidecar(t, folder, { NODE_OPTIONS: `--import=${CLOCK}`, ...environment });
      taken = 0;
    },
  };
}
