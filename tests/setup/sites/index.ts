import { createHash, X509Certificate } from 'node:crypto';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { foreignPageOf } from '../../../platform/desktop/foreign-window.ts';
import { findBrowser } from '../../../platform/desktop/index.ts';
import { CERTIFICATE_FILE, type LocalHosts, openLocalHosts } from '../local-hosts.ts';
import { marketplace } from './marketplace.ts';
import { picture } from './pictures.ts';
import { wholesale } from './wholesale.ts';

/** What a site answers: a page, or anything else with its type. */
export type SiteReply =
  string | { status?: number; headers?: Record<string, string>; body?: string | Uint8Array };

/** Undefined for an address that the site doesn't have. */
export type Site = (url: URL, request: SiteRequest) => SiteReply | undefined | Promise<SiteReply | undefined>;

export interface SiteRequest {
  cookies: Map<string, string>;
}

/** The sites that sellers read, with products that were made up for them. */
export interface Sites extends LocalHosts {
  /** The addresses that were asked for, in this order. */
  asked: string[];
  /** Puts another answer in place of the usual one, or holds it back. Undefined for the usual one. */
  answer: Site;
}

const SITES: Site[] = [marketplace, wholesale, picture];

/**
 * Plays the sites on this machine, under their real names. Until they are closed, this process and the programs that it starts
 * find them there, browsers included.
 */
export async function openSites(): Promise<Sites> {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-sites-'));
  const hosts = await openLocalHosts(async (request, response) => {
    const url = new URL(`https://${request.headers.host}${request.url}`);
    sites.asked.push(url.href);
    const reply = await replyTo(url, { cookies: cookiesOf(request) });
    const { status = 200, headers, body = '' } = typeof reply === 'string' ? { body: reply } : reply;
    response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', ...headers }).end(body);
  });
  const environment = { ...hosts.environment };
  // Windows starts no script in place of a browser, so the tests that open one don't run there.
  if (process.platform !== 'win32') environment.VENDARA_BROWSER = browserFor(hosts, folder);
  const before = { ...process.env };
  Object.assign(process.env, environment);

  const sites: Sites = {
    ...hosts,
    asked: [],
    answer: () => undefined,
    async close() {
      for (const name of Object.keys(environment)) {
        if (before[name] === undefined) delete process.env[name];
        else process.env[name] = before[name];
      }
      await hosts.close();
      rmSync(folder, { recursive: true });
    },
  };

  async function replyTo(url: URL, request: SiteRequest): Promise<SiteReply> {
    for (const site of [sites.answer, ...SITES]) {
      const reply = await site(url, request);
      if (reply !== undefined) return reply;
    }
    return { status: 404, body: 'Not found' };
  }
  return sites;
}

/** Writes a script that starts the usual browser, for which these are all hosts that there are. */
function browserFor({ environment }: LocalHosts, folder: string): string {
  const browser = join(folder, 'browser');
  // The program's own windows are cut off from the network: their switches come later, and so they hold.
  const switches = `--proxy-server="${environment.HTTPS_PROXY}" --ignore-certificate-errors-spki-list=${keyDigest()}`;
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" ${switches} "$@"\n`);
  chmodSync(browser, 0o755);
  return browser;
}

/** Logs in as the seller does, in the reading window that has this profile. Returns its page. */
export async function logIn(profile: string): Promise<Page> {
  const page = await foreignPageOf(profile);
  await Promise.all([page.waitForNavigation(), page.click('#login')]);
  return page;
}

function cookiesOf({ headers }: IncomingMessage): Map<string, string> {
  const pairs = (headers.cookie ?? '').split('; ').map(pair => pair.split('=') as [string, string]);
  return new Map(pairs);
}

/** By this digest, a browser accepts the certificate without having it. */
function keyDigest(): string {
  const { publicKey } = new X509Certificate(readFileSync(CERTIFICATE_FILE));
  const key = publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}
