import { basename, join } from 'node:path';
import type { Invoke } from '../../../contract/commands/index.ts';
import { DRAFT_IMAGES } from '../../../contract/drafts.ts';
import { singleImageChannel } from '../../../contract/image-profiles.ts';
import {
  type MadeImage,
  type SingleImageOrder,
  usualCategory,
  type VideoText,
} from '../../../contract/single-image.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { insideFolder } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImageChannels, ImagePlace } from '../../channels/index.ts';
import type { BuiltinRuntime } from '../builtin-image-provider/index.ts';
import type { ImageProduction } from '../multi-link-image-provider/request.ts';
import { promptFor, type Templates } from './prompt.ts';

export interface SingleImageOptions extends ImagePlace {
  invoke: Invoke;
  channels: ImageChannels;
  builtin: Pick<BuiltinRuntime, 'ensure'>;
  provider: ImageProduction;
  /** Reads the texts from which prompts are made. */
  templates(): Promise<Templates>;
}

/** Makes single images for listings: one click, one payment, one image in the listing. */
export interface SingleImages {
  generate(order: SingleImageOrder): Promise<MadeImage | VideoText>;
  /** Brings images that were paid before the program ended into their listings. Sends nothing new. */
  finishPaid(): Promise<void>;
  /** The number of images under way. */
  underWay(): number;
  /** Settles when none is under way any more. */
  idle(): Promise<void>;
}

export function create(options: SingleImageOptions): SingleImages {
  const { root, invoke, channels, builtin, provider, templates } = options;

  async function generate(order: SingleImageOrder): Promise<MadeImage | VideoText> {
    const { id, revision, scene, option, category = usualCategory(scene) } = order;
    if (scene === 'video_ad') return invoke('builder.ai_video', order);
    const draft = await invoke('builder.get', { id });
    const photo = draft.assets.find(asset => asset.category === 'main');
    if (!photo) throw refuse('请先添加一张主图，再生成图片');
    await builtin.ensure();
    const listed = (await channels.list()).map(channel => ({
      ...channel,
      has_key: channels.hasKey(channel),
    }));
    const channel = singleImageChannel(listed);
    if (!channel) throw refuse('还没有可用的图片渠道，请先填写密钥');
    const prompt = promptFor(draft.form, scene, option, await templates());
    const identity = writtenDigest({ id, revision, scene, option, category });
    const { path } = await provider.generate({
      request_id: `single-${identity.slice(0, 40)}`,
      profile_id: channel.id,
      plan_id: id,
      link_id: 'single',
      slot_id: scene,
      prompt,
      kind: category,
      width: 2048,
      height: 2048,
      references: [
        {
          asset_id: photo.id,
          path: insideFolder(join(root, DRAFT_IMAGES, id), photo.file),
          sha256: photo.sha256,
        },
      ],
    });
    const changed = await invoke('builder.add_images', { id, revision, paths: [path], category });
    const ai_asset = changed.assets.find(({ name }) => name === basename(path))?.id ?? '';
    return { ...changed, ai_asset, ai_prompt: prompt, ai_scene: scene };
  }

  const open = new Set<Promise<unknown>>();
  return {
    async generate(order) {
      const work = generate(order);
      open.add(work);
      return work.finally(() => open.delete(work));
    },
    async finishPaid() {},
    underWay: () => open.size,
    async idle() {
      await Promise.allSettled(open);
    },
  };
}
