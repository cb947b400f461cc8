import type { Invoke } from '../../../contract/commands/index.ts';
import { type ImageProfile, singleImageChannel } from '../../../contract/images/channels.ts';
import {
  lacksHeadline,
  NO_HEADLINE,
  SIMULATED_IMAGE,
  type SingleImageOrder,
} from '../../../contract/images/single-image.ts';
import { DRAFT_LOCKED, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImageChannels } from '../../channels/index.ts';
import type { BuiltinRuntime } from '../builtin-image-provider/index.ts';
import type { ImageProduction, ImageRequest } from '../multi-link-image-provider/order-types.ts';
import { readListing } from './image-into-listing.ts';
import type { Wish } from './open-orders.ts';
import { mainPhoto } from './photo-to-work-from.ts';
import { promptFor, type Templates } from './prompt.ts';

export interface RequestSources {
  /** The project root. */
  root: string;
  invoke: Invoke;
  channels: ImageChannels;
  builtin: Pick<BuiltinRuntime, 'ensure'>;
  provider: Pick<ImageProduction, 'outcome' | 'giveUp'>;
  /** The images aren't real, and say so. */
  simulated?: boolean;
  /** Reads the texts from which prompts are made. */
  templates(): Promise<Templates>;
}

const SIDE = 2048;
const DIGITS = 40;

/**
 * All that an image service has to know for a new image. Nothing is sent or stored yet. `replaced` is the request that the
 * seller gives up for it.
 */
export async function newRequest(
  { revision, profile_id, again }: SingleImageOrder,
  wish: Wish,
  sources: RequestSources,
  replaced?: string,
): Promise<ImageRequest> {
  const { id, scene, option, category } = wish;
  const { root, invoke, templates } = sources;
  const listing = await readListing(invoke, id);
  if (listing.state !== 'editing') throw refuse(DRAFT_LOCKED);
  if (listing.revision !== revision) throw refuse(REVISION_CONFLICT);
  if (lacksHeadline(scene, listing.form)) throw refuse(NO_HEADLINE);
  const prompt = promptFor(listing.form, scene, option, await templates());
  const photo = mainPhoto(root, listing);
  const channel = await payingChannel(profile_id, sources);
  const identity = { id, revision, scene, option, category };
  return {
    request_id: await usableId(identity, { again, replaced }, sources),
    profile_id: channel.id,
    plan_id: id,
    link_id: 'single',
    slot_id: scene,
    source_digest: writtenDigest(listing.form),
    prompt,
    kind: category,
    width: SIDE,
    height: SIDE,
    references: [photo],
  };
}

/** The channel that the seller was shown, and never another one in its place. */
async function payingChannel(
  shown: string | undefined,
  { channels, builtin }: RequestSources,
): Promise<ImageProfile> {
  const { problem } = await builtin.ensure();
  const listed = (await channels.list()).map(channel => ({ ...channel, has_key: channels.hasKey(channel) }));
  const channel = singleImageChannel(shown ? listed.filter(({ id }) => id === shown) : listed);
  if (channel) return channel;
  if (shown) throw refuse('刚才显示的图片渠道已不能使用，没有扣费。请看清由谁付费，再生成图片');
  throw problem ?? refuse('还没有可用的图片渠道，请先填写密钥');
}

/**
 * The same order gets the same id, so that it is paid once. It gets another one after a refusal, which costs nothing, and when
 * the seller has given it up.
 */
async function usableId(
  identity: object,
  { again, replaced }: { again?: boolean; replaced?: string },
  { provider, simulated }: RequestSources,
): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    const digest = writtenDigest(attempt === 1 ? identity : { ...identity, attempt });
    const id = `single-${digest.slice(0, DIGITS)}${simulated ? SIMULATED_IMAGE : ''}`;
    const { state } = await provider.outcome(id);
    const isReplaced = (state === 'unknown' && again) || (state === 'answered' && id === replaced);
    if (state === 'rejected' || isReplaced) await provider.giveUp(id);
    else if (state !== 'given_up') return id;
  }
}
