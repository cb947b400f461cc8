/*
 * Starts a local server whose answer depends on the path: a picture, a stream without end, a body
 * that stalls, or else a redirect. Such a redirect removes the first `/to` from the path, so a
 * test path spells out its own hops. `asked` collects the host and path of the requests that
 * arrive.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openLocalHosts } from '../tests/setup/local-hosts.ts';
import { downloadPicture } from './picture-download.ts';

test('a picture comes from its own site, whole, and within limits', async t => {
  const asked: string[] = [];
  const hosts = await openLocalHosts(({ headers, url = '' }, response) => {
    asked.push(`${headers.host}${url}`);
    if (url === '/picture') response.end('picture');
    else if (url === '/flood') {
      const more = () => {
        while (response.write(Buffer.alloc(1024 * 1024)));
      };
      response.on('drain', more);
      more();
    } else if (url === '/endless') response.write('a part');
    else response.writeHead(302, { Location: url.replace('/to', '') }).end();
  });
  t.after(hosts.close);
  const secured = (address: string) => (URL.parse(address)?.host === 'a.pddpic.com' ? address : undefined);
  const fetched = (path: string, signal?: AbortSignal) =>
    downloadPicture(`https://a.pddpic.com${path}`, { secured, signal });

  assert.equal(String(await fetched('/to/picture')), 'picture');
  await assert.rejects(fetched('/to//elsewhere.example/picture'), /不在商品网站上/);
  assert.ok(asked.every(address => address.startsWith('a.pddpic.com')));
  // These are eight hops. The fourth request, at `redirects` 3, is the last one.
  await assert.rejects(fetched('/to/to'.repeat(4)), /没有下载成功/);
  await assert.rejects(fetched('/flood'), /超过 20 MB/);
  await assert.rejects(fetched('/endless', AbortSignal.timeout(300)), /没有下载成功/);
});
