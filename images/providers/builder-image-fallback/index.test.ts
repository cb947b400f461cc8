/*
 * Runs the single-image program from click to listing against a started sidecar and a simulated
 * image service, and checks above all how often the service is asked to make an image. Tests get
 * their listing, channel and counters from `shop`, queue answers in `deeds`, and may script
 * sidecar faults. Requests take deeds in order of arrival and get a usual good answer once the
 * queue is empty. `start` can be called repeatedly on the same folder, which stands for restarting
 * the program while its stored orders remain. `count` then compares orders sent, images added and
 * order files left.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import type { CommandType, Invoke } from '../../../contract/commands/index.ts';
import type { MadeImage, SingleImageOrder } from '../../../contract/images/single-image.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { nativeImage } from '../../../platform/images.ts';
import { encryptWithoutPowerShell } from '../../../platform/test-system.ts';
import { FORM, png, withDraft } from '../../../sidecar/drafts/test-draft.ts';
import type { Rule } from '../../../sidecar/protocol/script.ts';
import { startSidecar, writeIn, writeScript } from '../../../sidecar/test-process.ts';
import { openChannels } from '../../channels/index.ts';
import { createProduction } from '../multi-link-image-provider/index.ts';
import { DEFAULT_PROFILE } from '../sop-seedream-flash.ts';
import { create } from './index.ts';
import { readTemplates } from './prompt.ts';

const RESOURCES = fileURLToPath(new URL('../../../resources', import.meta.url));

// Both this and the folder for `XDG_CONFIG_HOME` are set up before a test opens its channels, so
// per-user settings found through that variable land in a temporary folder that is removed at the
// end.
encryptWithoutPowerShell();
const keys = mkdtempSync(join(tmpdir(), 'single-image-'));
process.env.XDG_CONFIG_HOME = keys;
after(() => rmSync(keys, { recursive: true }));

/** What the image service does with one request. */
type Deed = () => Response | Promise<Response>;

/**
 * Builds a new response at each call, because a body can be read only once and
 * `Array(4).fill(refuse(404))` repeats one and the same deed.
 */
const refuse = (status: number): Deed => {
  return () => Response.json({ error: { code: 'Refused' } }, { status });
};
/**
 * A bare `TypeError` doesn't tell whether the request had already arrived, so the order stays in
 * doubt and the seller is told that it may be charged.
 */
const breakOff: Deed = () => Promise.reject(new TypeError('fetch failed'));
/**
 * A real failed `fetch`: names under `.invalid` never resolve, so nothing was sent and the seller
 * can be told that it cost nothing.
 */
const unreachable: Deed = () => fetch('https://unreachable.invalid');
/**
 * Status 200 with a body that is no image, so success can't be judged by the status alone.
 */
const webPage: Deed = () => new Response('<html>');
const answer = (image: object): Deed => {
  return () => Response.json({ data: [image] });
};

/** Takes a request, and answers it when it is told to. */
function held() {
  // `taken` settles when the request arrives. A test awaits it before acting "meanwhile",
  // otherwise it could act before anything was ordered.
  const taken = Promise.withResolvers<void>();
  const answers = Promise.withResolvers<Response>();
  const deed: Deed = () => {
    taken.resolve();
    return answers.promise;
  };
  const release = async (image: Buffer) =>
    answers.resolve(await answer({ b64_json: image.toString('base64') })());
  return { deed, taken: taken.promise, release };
}

/** A listing with a main image, a channel with a key, and an image service that does what it is told. */
async function shop(t: TestContext) {
  const { root, sidecar, id, draft } = await withDraft(t);
  const place = { root, state: join(root, 'runtime') };
  const channel = { ...DEFAULT_PROFILE, id: 'own' };
  // Takes the complete list of channels. A channel left out of a later call is gone.
  const setChannels = (...list: object[]) => writeIn(root, 'runtime/image-connector/profiles.json', list);
  setChannels(channel);
  const channels = openChannels(place, { simulated: true });

  let running = sidecar;
  const invoke = ((type: CommandType, payload: never) => {
    // Remembers the process that this call went to, as `running` may be replaced before the call
    // ends.
    const used = running;
    const ended = used.exited.then(code => {
      // As the host does. The new one has no faults.
      writeScript(root, {});
      // Several calls can wait on the process that ended. Only the first finds it still in
      // `running`, so one new process is started and not one for each call.
      if (running === used) running = startSidecar(t, root);
      throw new Error(`助手服务退出(代码 ${code})`);
    });
    // A process that ends may leave its call without an answer. The race turns that into an error
    // that the program can react to.
    return Promise.race([used.invoke(type, payload), ended]);
  }) as Invoke;

  const deeds: Deed[] = [];
  const asked: string[] = [];
  const request = async (url: string | URL) => {
    // The number makes pictures of successive orders differ: the first order gets `image 0`, the
    // second `image 1`.
    const image = png(`image ${asked.length}`);
    const isOrder = String(url).endsWith('/images/generations');
    // Only orders are counted. Downloading a finished image goes through the same function but
    // costs nothing.
    if (isOrder) asked.push(String(url));
    const usual = isOrder
      ? answer({ b64_json: image.toString('base64') })
      : () => new Response(Uint8Array.from(image));
    // Orders and downloads share one queue, so `[address, refuse(500)]` answers the order with an
    // address and then fails its download.
    return (deeds.shift() ?? usual)();
  };

  /** Starts the program. */
  const start = (own = invoke) =>
    create({
      ...place,
      channels,
      invoke: own,
      builtin: { ensure: async () => ({ profile: channel, created: false }) },
      provider: createProduction({ ...place, channels, imageDecoder: nativeImage, request }),
      templates: () => readTemplates(RESOURCES),
    });
  return {
    root,
    id,
    draft,
    invoke,
    start,
    deeds,
    channel,
    setChannels,
    order: { id, revision: draft.revision, scene: 'white_bg_product' } as SingleImageOrder,
    /** Changes the listing, and returns its new revision. */
    async edit(): Promise<number> {
      // Saving needs the current revision, so it is read first. The revision in `order` is out of
      // date afterwards.
      const { revision } = await invoke('builder.get', { id });
      return (await invoke('builder.save', { id, revision, form: FORM })).revision;
    },
    /** How many images the service was asked for, how many are new in the listing, and how many are still to come. */
    async count() {
      // Can be called only once an order has been stored, since `readdirSync` throws when the
      // folder doesn't exist. Images the draft had from the start are subtracted.
      const { assets } = await invoke('builder.get', { id });
      const open = readdirSync(join(root, 'runtime/image-connector/single')).length;
      return { asked: asked.length, added: assets.length - draft.assets.length, open };
    },
  };
}

/**
 * The good end: ordered once, in the listing once, and the stored order removed.
 */
const DONE = { asked: 1, added: 1, open: 0 };
const ADD = 'builder.add_images';

test('an image reaches its listing once, whatever the sidecar does', async t => {
  // Each fault hits the first attempt to read the listing or add the image, or a later one by
  // `nth`. In all cases a single `generate` must still succeed.
  const cases: [name: string, ...rules: Rule[]][] = [
    ['the listing changes', { type: ADD, do: 'error', message: REVISION_CONFLICT, times: 2 }],
    ['the answer is lost', { type: ADD, do: 'lose' }],
    ['the answer comes late', { type: ADD, do: 'late', delay_ms: 1000 }],
    ['it ends before the order', { type: 'builder.get', do: 'exit' }],
    ['it ends before', { type: ADD, do: 'exit' }],
    ['it ends after', { type: ADD, do: 'exit_after' }],
    ['it hangs twice', { type: ADD, do: 'lose' }, { type: 'builder.get', nth: 3, do: 'hang' }],
  ];
  for (const [name, ...rules] of cases) {
    await t.test(name, async t => {
      const { root, order, start, invoke, count } = await shop(t);
      writeScript(root, { rules });
      // Only these faults leave a call without any answer, so only they have to wait for a
      // timeout.
      if (rules.some(({ do: fault }) => fault === 'lose' || fault === 'hang')) quicken(t);
      const images = start();
      const made = (await images.generate(order)) as MadeImage;
      // With `query_only` nothing new is ordered. The refusal shows that `make` found no stored
      // order, so the finished one was really removed.
      await assert.rejects(images.generate({ ...order, query_only: true }), /没有正在制作/);
      assert.deepEqual(await count(), DONE);
      const { assets } = await invoke('builder.get', order);
      assert.deepEqual([assets.at(-1)?.id, assets.at(-1)?.category], [made.ai_asset, 'main']);
    });
  }
});

/** Waiting for an answer that never comes takes no twenty seconds. */
function quicken(t: TestContext): void {
  // Only `setTimeout` is mocked, so the real `setInterval` can drive it. Each 60 ms move the
  // mocked clock by 1000 ms: twenty seconds pass in about 1.2.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const clock = setInterval(() => t.mock.timers.tick(1000), 60);
  t.after(() => clearInterval(clock));
}

test('a paid image reaches its changed listing after the program was killed', async t => {
  // Nothing can be killed here, so the first program waits for ever.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // The kill comes either before the sidecar has added the image or after it. In the second case
  // the next program must notice the image and not add it again.
  for (const isAdded of [false, true]) {
    // With `clicks`, the seller orders the same image while `finishPaid` is still bringing it.
    // Both have the same key and must end in one payment.
    for (const clicks of [false, true]) {
      const { order, start, invoke, edit, count } = await shop(t);
      const killed = Promise.withResolvers<void>();
      const own = async (type: CommandType, payload: never) => {
        if (type !== ADD || isAdded) await invoke(type, payload);
        if (type !== ADD) return invoke(type, payload);
        killed.resolve();
        // Never settles, so the first program gets no further and its stored order stays for the
        // next one.
        return new Promise(() => {});
      };
      void start(own as Invoke).generate(order);
      await killed.promise;
      // The paid order now carries an old revision. It is found all the same, because `keyOf`
      // leaves the revision out.
      const revision = await edit();
      const next = start();
      if (clicks) await Promise.all([next.finishPaid(), next.generate({ ...order, revision })]);
      else await next.finishPaid();
      assert.deepEqual(await count(), DONE);
      // Nothing is open any more, so a second run must change nothing.
      await next.finishPaid();
      assert.deepEqual(await count(), DONE);
    }
  }
});

test('what the seller reads says whether the image is paid, and the next click never pays for it again', async t => {
  // Gives an address in place of the image. The order is then paid, while the download is a second
  // request that can fail on its own.
  const address = answer({ url: 'https://images.tos-cn-beijing.volces.com/1.png' });
  // `next` is what the second click does: fetch the paid image, pay for a new one, or fail with
  // the same message until the seller agrees. The four 404 answers serve one download for each of
  // four tries: two clicks, the restarted program, and the click with `again`, which then orders
  // anew.
  const cases: [deeds: Deed[], message: RegExp, next: RegExp | 'paid once' | 'paid anew', open: number][] = [
    [[refuse(401)], /密钥被拒绝/, 'paid anew', 0],
    [[refuse(400)], /Refused/, 'paid anew', 0],
    [[refuse(429)], /请求频率/, 'paid anew', 0],
    [[unreachable], /没有扣费/, 'paid anew', 0],
    [[address, refuse(500)], /已经付过费/, 'paid once', 1],
    [[address, ...Array(4).fill(refuse(404))], /已经付过费.*没有给出/, /已经付过费.*没有给出/, 1],
    [[address, ...Array(4).fill(webPage)], /已经付过费.*没有给出/, /已经付过费.*没有给出/, 1],
    [[answer({})], /可能已经扣费/, /可能已经扣费/, 1],
    [[breakOff], /可能已经扣费/, /可能已经扣费/, 1],
    [[refuse(500)], /可能已经扣费/, /可能已经扣费/, 1],
  ];
  for (const [told, message, next, open] of cases) {
    const { order, start, deeds, edit, count } = await shop(t);
    const images = start();
    deeds.push(...told);
    await assert.rejects(images.generate(order), message);
    assert.deepEqual(await count(), { asked: 1, added: 0, open }, String(message));
    if (next instanceof RegExp) {
      await assert.rejects(images.generate(order), next);
      assert.equal((await count()).asked, 1);
      const changed = { ...order, revision: await edit() };
      // Neither a restart nor a new revision may lead around the doubt, as the stored order is
      // found under the same wish.
      await assert.rejects(start().generate(changed), next);
      assert.equal((await count()).asked, 1);
      // Now `requireConsent` lets the failure pass, and a second order is sent.
      await images.generate({ ...changed, again: true });
    } else await images.generate(order);
    assert.deepEqual(await count(), { ...DONE, asked: next === 'paid once' ? 1 : 2 });
  }
});

test('an image that has come after all is not paid again, whatever the seller has agreed to', async t => {
  const { root, order, start, deeds, count } = await shop(t);
  const images = start();
  const address = answer({ url: 'https://images.tos-cn-beijing.volces.com/1.png' });
  // One 404 for each of the next two tries. From the third on, the download succeeds.
  deeds.push(address, refuse(404), refuse(404));
  await assert.rejects(images.generate(order), /没有给出/);
  // Another one can't be made now, so this one isn't given up.
  await assert.rejects(images.generate({ ...order, again: true, profile_id: 'other' }), /已不能使用/);
  writeScript(root, { rules: [{ type: ADD, do: 'error', message: '暂时不行' }] });
  // The image has been fetched and only adding it failed. That message has neither text that
  // `requireConsent` looks for, so `again` doesn't lead to a new order.
  await assert.rejects(images.generate({ ...order, again: true }), /已经付过费.*暂时不行/);
  await images.generate({ ...order, again: true });
  assert.deepEqual(await count(), DONE);
});

test('who orders again after an order was damaged is told first that it may be paid', async t => {
  const { root, order, start, deeds, edit, count } = await shop(t);
  deeds.push(refuse(500));
  await assert.rejects(start().generate(order));
  const [file = ''] = readdirSync(join(root, 'runtime/image-connector/single'));
  // No longer valid JSON, so reading the stored order fails as damaged.
  writeIn(root, `runtime/image-connector/single/${file}`, '{');
  const changed = { ...order, revision: await edit() };
  const images = start();
  // Passes over the order that it can't read. The warning is given only once and must be left for
  // the seller's click.
  await images.finishPaid();
  await assert.rejects(images.generate(changed), /已损坏，可能已经扣费/);
  assert.equal((await count()).asked, 1);
  await images.generate({ ...changed, again: true });
});

test('a paid image that could not be fetched for a day can be made anew', async t => {
  // No deed remains for a download, which would therefore succeed. The failure comes from the
  // address itself, and the message names its host.
  const elsewhere = answer({ url: 'https://elsewhere.example/1.png' });
  const address = answer({ url: 'https://images.tos-cn-beijing.volces.com/1.png' });
  const cases: [Deed[], RegExp][] = [
    [[elsewhere], /已经付过费.*elsewhere\.example/],
    [[address, ...Array(3).fill(refuse(404))], /已经付过费.*没有给出/],
  ];
  for (const [told, message] of cases) {
    const { order, start, deeds, count } = await shop(t);
    const images = start();
    deeds.push(...told);
    await assert.rejects(images.generate(order), message);
    // 25 hours is past `KEPT_MS`, which is 24. `explain` then reports doubt instead of a paid
    // image to be fetched again, and doubt is something the seller can agree to. Only `Date` is
    // mocked, so timeouts run as usual.
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 25 * 3_600_000 });
    await assert.rejects(images.generate(order), /可能已经扣费/);
    await images.generate({ ...order, again: true });
    assert.deepEqual(await count(), { ...DONE, asked: 2 });
    // The mock belongs to the whole test and can't be enabled twice, so the next case needs it
    // reset.
    t.mock.timers.reset();
  }
});

test('after a refusal, another channel can make the image', async t => {
  for (const refusal of [refuse(400), refuse(429), unreachable]) {
    const { order, start, deeds, channel, setChannels, count } = await shop(t);
    const images = start();
    deeds.push(refusal);
    await assert.rejects(images.generate({ ...order, profile_id: 'own' }));
    setChannels(channel, { ...channel, id: 'other' });
    await images.generate({ ...order, profile_id: 'other' });
    // `asked` is 2 although only one image was paid: the refused order counts as well.
    assert.deepEqual(await count(), { ...DONE, asked: 2 });
  }
});

test('the same order twice at once is paid once, and another one runs beside it', async t => {
  const { order, start, deeds, invoke, count } = await shop(t);
  const images = start();
  const { deed, taken, release } = held();
  deeds.push(deed);
  const both = [images.generate(order), images.generate(order)];
  await taken;
  await images.generate({ ...order, scene: 'sku_pattern', option: 'logo' });
  // Both clicks share one promise, which the set holds once. The other image is already finished.
  assert.equal(images.underWay(), 1);
  await release(png('first'));
  const [first, second] = await Promise.all(both);
  assert.equal(first, second);
  assert.deepEqual(await count(), { asked: 2, added: 2, open: 0 });
  const { assets } = await invoke('builder.get', order);
  // The held image comes last, although it was ordered first.
  assert.deepEqual(
    assets.slice(-2).map(({ category }) => category),
    ['detail', 'main'],
  );
});

test('nothing is ordered when the image could not be used or somebody else would pay', async t => {
  const { root, order, draft, start, invoke, channel, setChannels } = await shop(t);
  const images = start();
  // A new draft at revision 1, with neither an image nor a title.
  const empty = await invoke('builder.create', {});
  const outside = { ...draft, assets: [{ ...draft.assets[0], file: '../elsewhere/1.png' }] };
  // The third entry is a program of its own for the case. The others use `images`.
  const cases: [order: object, message: RegExp, images?: typeof images][] = [
    [{ category: 'sku' }, /只能放进主图或详情图/],
    [{ revision: order.revision - 1 }, /版本冲突/],
    [{ scene: 'sku_pattern' }, /请选择图片要展示的内容/],
    [{ id: empty.id, revision: 1 }, /请先添加一张主图/],
    [{ id: empty.id, revision: 1, scene: 'marketing_poster' }, /请先写进标题/],
    [{}, /商品图片路径无效/, start((async () => outside) as unknown as Invoke)],
    [{ profile_id: 'other' }, /已不能使用/],
  ];
  for (const [changes, message, own = images] of cases)
    await assert.rejects(own.generate({ ...order, ...changes }), message);
  setChannels({ ...channel, enabled: false });
  await assert.rejects(images.generate(order), /请先填写密钥/);
  setChannels(channel);
  // `generate` still checks the listing and the channel after closing, and stops just before the
  // order would be stored.
  await images.close();
  await assert.rejects(images.generate(order), /正在退出/);
  await invoke('builder.commit', order);
  await assert.rejects(start().generate(order), /已提交/);
  // Storing an order would have created this folder, so none of the refusals came too late.
  assert.ok(!existsSync(join(root, 'runtime/image-connector/single')));
});

test('an image whose listing was finished meanwhile is not lost, and the program waits for it', async t => {
  const { order, start, deeds, invoke, count } = await shop(t);
  const images = start();
  const { deed, taken, release } = held();
  deeds.push(deed);
  const made = images.generate(order);
  await taken;
  await invoke('builder.commit', order);
  // Closes while the image is under way. `closed` must wait for it, and its failure must not make
  // `closed` fail.
  const closed = images.close();
  await release(png('late'));
  await assert.rejects(made, ({ message }: Error) => {
    // The message ends with the path of the finished image after a space, so the path itself may
    // hold none.
    assert.deepEqual(readFileSync(message.split(' ').at(-1) ?? ''), png('late'));
    return true;
  });
  await closed;
  // The order is removed even though the image found no place, so later starts don't try it again.
  assert.deepEqual(await count(), { asked: 1, added: 0, open: 0 });
});
