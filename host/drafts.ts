import type { HostAnswers } from './collaborators.ts';
import { readLink } from './listing-link.ts';
import { pickFolder, pickImages } from './listing-photos.ts';

/** For these commands on drafts, the host opens a dialog or reads a web page. Then the sidecar does the rest. */
export const draftsCommands = {
  'builder.pick_folder': pickFolder,
  'builder.pick_images': pickImages,
  'builder.link_read': readLink,
  'builder.link_logout': (_, { productReader }) => productReader.logout(),
} satisfies Partial<HostAnswers>;
