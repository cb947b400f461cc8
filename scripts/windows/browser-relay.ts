import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { findBrowser } from '../../platform/desktop/find-browser.ts';

export interface BrowserRelay {
  /** The stand-in for the browser connects to it. */
  port: number;
  /** The address at which the browser can also be controlled. */
  address: Promise<string>;
}

const CONTROL_ADDRESS = /DevTools listening on (ws:\S+)/;

/** Starts a real browser for the stand-in that connects. `drive` is the folder that the program sees as `C:`. */
export async function openBrowserRelay(drive: string): Promise<BrowserRelay> {
  const address = Promise.withResolvers<string>();
  const server = createServer(async standIn => {
    const [switches, rest] = await readSwitches(standIn);
    const root = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
    const own = [...root, '--remote-debugging-port=0'];
    const browser = spawn(findBrowser(), [...own, ...switches.map(outside)], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    browser.stderr?.setEncoding('utf8').on('data', (text: string) => {
      const found = CONTROL_ADDRESS.exec(text)?.[1];
      if (found) address.resolve(found);
    });
    const [, , , commands, answers] = browser.stdio as unknown as Socket[];
    for (const stream of [standIn, commands, answers]) stream?.on('error', () => {});
    const send = (data: Buffer) => commands?.write(withPathsOutside(data));
    send(rest);
    standIn.on('data', send).on('close', () => commands?.end());
    answers?.pipe(standIn);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return { port: (server.address() as AddressInfo).port, address: address.promise };

  /** A text in which each path on `C:` is that of the same file outside. */
  function outside(text: string): string {
    return text.replace(/c:[\\/][^"]*/gi, path => drive + path.slice(2).replaceAll(/\\+/g, '/'));
  }

  /** Only one command names a folder. */
  function withPathsOutside(data: Buffer): Buffer {
    return data.includes('Extensions.loadUnpacked') ? Buffer.from(outside(data.toString())) : data;
  }
}

/** The stand-in first sends its switches, as JSON with a null byte at the end. */
async function readSwitches(standIn: Socket): Promise<[string[], Buffer]> {
  let received = Buffer.alloc(0);
  while (!received.includes(0)) received = Buffer.concat([received, (await once(standIn, 'data'))[0]]);
  const end = received.indexOf(0);
  return [JSON.parse(received.toString('utf8', 0, end)), received.subarray(end + 1)];
}
