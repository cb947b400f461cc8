/*
 * Times the image engine against a stand-alone image service that runs as a child process. Both
 * figures go through withService, which writes a photo and a picture, starts the service, and
 * hands over two timed functions: one makes a picture with the engine, the other does the bare
 * steps by hand. One figure divides the first by the second, the other watches the event loop
 * while only the engine works. Everything is taken down again even when a measurement fails.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { open, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { ARK } from '../contract/service-addresses.ts';
import { openChannels } from '../images/channels/index.ts';
import { createProduction } from '../images/providers/multi-link-image-provider/index.ts';
import { bytesDigest } from '../platform/digest.ts';
import { nativeImage } from '../platform/images.ts';
import { enter } from '../tests/setup/local-hosts.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { medianRatio } from './median-ratio.ts';

const SERVICE = fileURLToPath(new URL('./image-service.ts', import.meta.url));
const PICTURES = 11;
/**
 * The photo is 4000 wide and 3000 high, so stepsIn can pass its longer side as a width.
 */
const LONGER_SIDE = 2048;

/** The time for a picture of 8 MB from a photo of 8 MB ÷ the time for its steps alone, each done once. */
export function aiImageFigure(): Promise<number> {
  return withService(async ({ makePicture, doSteps }) => {
    // This result is dropped. The round only warms up both sides, so that loading code for the
    // first time does not weigh on the figure.
    await medianRatio(2, makePicture, doSteps);
    return medianRatio(PICTURES, makePicture, doSteps);
  });
}

/** The longest time for which such a picture holds up everything else in the host, in milliseconds. */
export function aiImageStallFigure(): Promise<number> {
  return withService(async ({ makePicture }) => {
    // The figure is a maximum, so a single slow first picture would decide it. This one is made
    // before the monitor starts.
    await makePicture();
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    for (let made = 0; made < PICTURES; made += 1) await makePicture();
    delay.disable();
    // The monitor counts in nanoseconds: 25,000,000 becomes 25 ms.
    return delay.max / 1e6;
  });
}

interface Pictures {
  makePicture(): Promise<number>;
  doSteps(): Promise<number>;
}

async function withService(measure: (pictures: Pictures) => Promise<number>): Promise<number> {
  const root = projectFolder();
  const photo = join(root, 'photo.jpg');
  const picture = join(root, 'picture.png');
  await writeFile(photo, await grainy(4000, 3000, 40).jpeg({ quality: 90 }).toBuffer());
  await writeFile(picture, await grainy(2048, 2048, 7).png().toBuffer());
  // In a process of its own, the service cannot hold up the event loop that is being measured.
  const service = fork(SERVICE, [picture]);
  // The service sends its environment only after it has opened and queued its answers, so no
  // request can come too early.
  const [environment] = await once(service, 'message');
  const leave = enter(environment);
  try {
    // Without this await, the finally block would stop the service and delete the folder while the
    // measurement still runs.
    return await measure({ makePicture: await engineIn(root, photo), doSteps: stepsIn(root, photo) });
  } finally {
    leave();
    service.kill();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** An even area with the noise of a camera, which makes a file as large as a photo's. */
export function grainy(width: number, height: number, sigma: number) {
  const noise = { type: 'gaussian', mean: 128, sigma } as const;
  return sharp({ create: { width, height, channels: 3, background: '#888', noise } });
}

async function engineIn(root: string, path: string): Promise<() => Promise<number>> {
  const place = { root, state: join(root, 'runtime') };
  const channels = openChannels(place);
  const profile = {
    id: 'own',
    name: '自有',
    protocol: 'ark_seedream_5_flash',
    base_url: ARK.address,
    model: ARK.imagesModel,
  };
  await channels.change(async () => [profile]);
  await channels.storeKey(profile.id, 'key');
  const engine = createProduction({ ...place, channels, imageDecoder: nativeImage });
  // The digest is computed once, outside the timed part.
  const references = [
    { asset_id: 'photo', name: 'photo.jpg', path, sha256: bytesDigest(await readFile(path)) },
  ];
  let made = 0;
  return () =>
    timed(async () => {
      made += 1;
      const order = {
        request_id: `picture-${made}`,
        profile_id: profile.id,
        prompt: '白底图',
        width: 2048,
        height: 2048,
      };
      await engine.generate({ ...order, references });
    });
}

/** The photo is decoded, scaled, and encoded. Its bytes are sent, the picture's are received, decoded and written. */
function stepsIn(root: string, photo: string): () => Promise<number> {
  const file = join(root, 'plain.png');
  return () =>
    timed(async () => {
      const scaled = await nativeImage.decode(photo, { width: LONGER_SIDE });
      const body = new Uint8Array(await scaled.png());
      const headers = { 'Content-Type': 'image/png' };
      const answer = await fetch(ARK.address + ARK.imagesPath, { method: 'POST', headers, body });
      // The first answer holds only an address. The picture itself takes a second request.
      const { data } = (await answer.json()) as { data: [{ url: string }] };
      const picture = Buffer.from(await (await fetch(data[0].url)).arrayBuffer());
      await nativeImage.decode(picture);
      await using plain = await open(file, 'w');
      await plain.writeFile(picture);
      // Flushing makes the time include the disk and not just the system's cache.
      await plain.sync();
    });
}

async function timed(work: () => Promise<void>): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}
