import { openLocalHosts } from '../tests/setup/local-hosts.ts';
import { grainy } from './ai-image.ts';

// Plays the site with the pictures of offers in a process of its own. All have 2 MB, and each one is different.
const PICTURE_BYTES = 2 * 1024 * 1024;
const picture = await grainy(800, 800, 20).jpeg().toBuffer();
const rest = Buffer.alloc(PICTURE_BYTES - picture.length);
const { environment } = await openLocalHosts(({ url = '' }, response) => {
  // What follows a picture in its file changes nothing else.
  response.write(picture);
  response.write(rest.subarray(url.length));
  response.end(url);
});
process.send?.(environment);
