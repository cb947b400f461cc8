/*
 * Kills the program or its sidecar at chosen moments while a picture is made, and counts how often
 * the image service was asked. The program runs in a process of its own, so that it can be killed
 * without ending the tests. In each case a request is held up first, then the picture is started,
 * and the kill follows once the request has arrived. The service, the folder and the running
 * program pass from one case to the next, so the counts are relative.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { MAYBE_CHARGED, type SingleImageOrder } from '../contract/images/single-image.ts';
import type { Draft } from '../contract/listings/drafts.ts';
import { ARK } from '../contract/service-addresses.ts';
import type { Rule } from '../sidecar/protocol/script.ts';
import { writeScript } from '../sidecar/test-process.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { type ImageService, openImageService, type Service } from './setup/image-service.ts';
import { projectFolder } from './setup/program.ts';
import { openSeparately, type SeparateProgram } from './setup/second-process.ts';

const KEY = 'sellers-own-key';

let service: ImageService;
let program: SeparateProgram;
/**
 * Stays the same over all restarts, so a new program finds what the killed one has left.
 */
const root = projectFolder();
const PHOTO = join(root, '照片.png');

before(async () => {
  service = await openImageService();
  program = await openSeparately(root, service.environment);
  const photo = await testPhoto('照片.png', { shade: 90 });
  writeFileSync(PHOTO, photo.data, 'base64');
  await program.invoke('sop.image_profile_save', {
    id: 'own',
    name: '我的通道',
    protocol: 'ark_seedream_5_flash',
    base_url: ARK.address,
    model: ARK.imagesModel,
    api_key: KEY,
  });
});
// The program goes first, since it could still use the service and write into the folder that is
// removed last.
after(async () => {
  await program.kill();
  await service.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/** What is killed while a picture is made, and when. */
interface Case {
  name: string;
  killed: 'program' | 'sidecar';
  /** Holds the picture up at this moment: a request that the sidecar or the image service doesn't answer. */
  at: Partial<Rule> | Service;
  /** What the next click leads to. Without it, the picture reaches the listing by itself. */
  next?: 'picture' | 'question';
}

const NOT_TAKEN = { type: 'builder.add_images', do: 'hang' };
/**
 * The same request as above, but here the listing takes the picture and only the answer is
 * missing.
 */
const TAKEN = { type: 'builder.add_images', do: 'lose' };

const CASES: Case[] = [
  {
    name: 'before anything is sent',
    killed: 'program',
    at: { type: 'builder.get', do: 'hang' },
    next: 'picture',
  },
  { name: 'while the service makes the picture', killed: 'program', at: 'images', next: 'question' },
  { name: 'while it fetches the paid picture', killed: 'program', at: 'downloads' },
  { name: 'before the listing has the picture', killed: 'program', at: NOT_TAKEN },
  { name: 'after the listing has the picture', killed: 'program', at: TAKEN },
  { name: 'before it takes the picture', killed: 'sidecar', at: NOT_TAKEN },
  { name: 'after it has taken the picture', killed: 'sidecar', at: TAKEN },
];

for (const { name, killed, at, next } of CASES) {
  // The loops that wait for the log and for the picture have no limit of their own, so this one
  // ends them.
  test(`the ${killed} is killed ${name}: it is paid once`, { timeout: 30_000 }, async () => {
    const listing = await newListing();
    const { id } = listing;
    const paid = service.requests.images.length;
    // Not awaited yet, because it settles only once the picture below is on its way. Its rule is
    // in place all the same: the function runs up to its first await as soon as it is called.
    const reached = holdUp(id, at);
    const click = makePicture(listing);
    // The kill may make this promise fail while nobody awaits it, which Node would report as an
    // unhandled rejection. The click itself keeps its error, so awaiting it in the sidecar case
    // still fails.
    click.catch(() => {});
    await reached;
    // Removes the rule before anything restarts, or the next attempt would hang at the same place.
    writeScript(root, {});
    if (killed === 'sidecar') {
      program.killSidecar();
      // The program has survived here, so the same click must still bring the picture.
      await click;
    } else {
      await program.kill();
      program = await openSeparately(root, service.environment);
    }

    if (next === 'question') {
      // The first repetition is refused with the question, and the count shows that nothing was
      // sent for it. Only the order with 'again' asks the service a second time.
      await assert.rejects(makePicture(listing), { message: new RegExp(MAYBE_CHARGED) });
      assert.equal(service.requests.images.length, paid + 1);
    }
    if (next) await makePicture(listing, { again: next === 'question' });
    await pictureIn(id);
    // With 4 requests before, the case with the question ends at 6, the lost one and the agreed
    // one, and the others end at 5.
    assert.equal(service.requests.images.length, paid + (next === 'question' ? 2 : 1));
  });
}

/** A listing with a photo. */
async function newListing(): Promise<Draft> {
  const { id, revision } = await program.invoke('builder.create', {});
  const named = await program.invoke('builder.save', {
    id,
    revision,
    form: { title: '玻璃保鲜盒' },
  });
  return program.invoke('builder.add_images', {
    id,
    revision: named.revision,
    paths: [PHOTO],
    category: 'main',
  });
}

function makePicture({ id, revision }: Draft, change: Partial<SingleImageOrder> = {}): Promise<unknown> {
  return program.invoke('builder.ai_image', { id, revision, scene: 'white_bg_product', ...change });
}

/** Lets the picture for this listing get no further than here. Settles when it is there. */
async function holdUp(id: string, at: Case['at']): Promise<void> {
  // A string names a part of the image service; anything else is a rule for the sidecar.
  if (typeof at === 'string') {
    service.next(at, 'hang');
    await service.taken(at, service.requests[at].length + 1);
    return;
  }
  // The empty type and action are only there for the type of a rule, and those of the case replace
  // them. The match keeps the rule to this listing.
  writeScript(root, { rules: [{ type: '', do: '', match: { id }, ...at }] });
  const log = join(root, 'runtime/logs/sidecar-requests.jsonl');
  // The log also holds lines of earlier cases, so the id has to be in the line as well as the
  // action.
  const isHeld = (line: string) => line.includes(id) && line.includes(`"do":"${at.do}"`);
  while (!readFileSync(log, 'utf8').split('\n').some(isHeld)) await pause(20);
}

/** Waits until the listing has a second image, and makes sure that no third one comes. */
async function pictureIn(id: string): Promise<void> {
  // The listing starts with one photo, so the picture is its second asset.
  const images = async () => (await program.invoke('builder.get', { id })).assets.length;
  while ((await images()) < 2) await pause(50);
  await pause(500);
  assert.equal(await images(), 2);
}
