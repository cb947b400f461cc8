import { host, page } from './declare.ts';

/** A single image or a video text for a listing draft, made by an AI service. */
export const imageProvidersCommands = {
  'builder.ai_image': page.toHost(),
  'builder.ai_video': host.toSidecar(),
  'internal.image_provider.resolve': host.toSidecar(),
};
