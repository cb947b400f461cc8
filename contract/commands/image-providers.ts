import type { MadeImage, SingleImageOrder, VideoText } from '../images/single-image.ts';
import { host, page } from './declare.ts';

/** A single image or a video text for a listing draft, made by an AI service. */
export const imageProvidersCommands = {
  'builder.ai_image': page.toHost<SingleImageOrder, MadeImage | VideoText>(),
  'builder.ai_video': host.toSidecar<SingleImageOrder, VideoText>(),
};
