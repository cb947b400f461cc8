import { EventEmitter } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { System } from '../system.ts';
import { openConnection, parseAddress } from './connection.ts';
import { isNewer, type Offer, readOffer } from './feed.ts';
import { keepInstaller, startInstaller } from './installer.ts';

/** Finds, fetches and starts an update, each of them only when told to. */
export interface UpdateClient {
  reports: EventEmitter<UpdateReports>;
  log(message: string): void;
  check(): Promise<void>;
  /** Fetches what the last check found. */
  download(): Promise<void>;
  /** Starts the installer and has the program quit. */
  quitAndInstall(): Promise<void>;
  /** Where a client has none, nothing can lead it past the user's proxy. */
  session?: { useDirect(): void };
}

export interface UpdateReports {
  checking: [];
  available: [UpdateInfo];
  current: [];
  progress: [percent: number];
  downloaded: [UpdateInfo];
}

export interface UpdateInfo {
  version: string;
  /** A text, or a list of entries with a `note` each. */
  notes: unknown;
}

/** Where updates come from, and the key that proves it. */
export interface UpdateSource {
  feedUrl: string;
  /** PEM. */
  publicKey: string;
}

export interface UpdateClientOptions {
  /** The running version. */
  version: string;
  /** Where the installer is to install. */
  root: string;
  /** Takes the download, and is emptied before each check. */
  folder: string;
  /** Asked before each check. */
  source(): Promise<UpdateSource>;
  log(message: string): void;
  quit(): void;
  system?: System;
}

const LARGEST_FEED = 1024 * 1024;

export function createUpdateClient(options: UpdateClientOptions): UpdateClient {
  const { version, root, folder, source, log, quit, system = process } = options;
  const reports = new EventEmitter<UpdateReports>();
  const connection = openConnection({ log, system });
  let offer: Offer | undefined;

  return {
    reports,
    log,
    async check() {
      reports.emit('checking');
      offer = undefined;
      const { feedUrl, publicKey } = await source();
      if (!feedUrl || !publicKey) throw new Error('尚未设置更新来源，暂时不能在线更新');
      await clearDownloads();

      const feed = parseAddress(feedUrl);
      const found = readOffer(await connection.readText(feed, LARGEST_FEED), { feed, publicKey });
      if (!isNewer(found.version, version)) {
        reports.emit('current');
        return;
      }
      offer = found;
      reports.emit('available', found);
    },
    async download() {
      if (!offer) throw new Error('请先检查更新');
      const pieces = connection.read(offer.address);
      await keepInstaller(pieces, installerPath(offer), offer, percent => reports.emit('progress', percent));
      reports.emit('downloaded', offer);
    },
    async quitAndInstall() {
      if (!offer) throw new Error('请先检查更新');
      await startInstaller(installerPath(offer), offer, root);
      quit();
    },
    session: connection,
  };

  /** No name from outside: a version holds nothing but digits and dots. */
  function installerPath({ version }: Offer): string {
    return join(folder, `Vendara-${version}.exe`);
  }

  /** The installer that has just started this program may still be running. */
  async function clearDownloads(): Promise<void> {
    await rm(folder, { recursive: true, force: true }).catch(error =>
      log(`update-downloads ${error.message}`),
    );
  }
}
