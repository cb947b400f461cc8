import { EventEmitter } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { System } from '../system.ts';
import { openConnection, parseAddress } from './connection.ts';
import { isNewer, type Offer, readOffer } from './feed.ts';
import { saveInstaller, startInstaller } from './installer.ts';

/** Finds, downloads and installs updates. Each step begins only when it is called. */
export interface UpdateClient {
  reports: EventEmitter<UpdateReports>;
  log(message: string): void;
  check(): Promise<void>;
  /** Downloads the update that the last check has found. */
  download(): Promise<void>;
  /** Starts the installer and ends the program. */
  quitAndInstall(): Promise<void>;
  /** Without it, the client can't stop using the user's proxy. */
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

/** The address of the updates, and the key for their signatures. */
export interface UpdateSource {
  feedUrl: string;
  /** As PEM. */
  publicKey: string;
}

export interface UpdateClientOptions {
  /** The running version. */
  version: string;
  /** The folder in which the update is installed. */
  root: string;
  /** The folder for the download. It is emptied before each check. */
  folder: string;
  /** Called before each check. */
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
      if (!feedUrl || !publicKey)
        throw new Error('这里不能在线更新。有新版时，请关闭软件，把新的压缩包解压到原来的位置');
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
      await saveInstaller(pieces, installerPath(offer), offer, percent => reports.emit('progress', percent));
      reports.emit('downloaded', offer);
    },
    async quitAndInstall() {
      if (!offer) throw new Error('请先检查更新');
      await startInstaller(installerPath(offer), offer, root);
      quit();
    },
    session: connection,
  };

  /** Safe as a file name, although the version comes from outside: it contains only digits and dots. */
  function installerPath({ version }: Offer): string {
    return join(folder, `Vendara-${version}.exe`);
  }

  /** The installer that has started this program may still be running, and can't be removed then. */
  async function clearDownloads(): Promise<void> {
    await rm(folder, { recursive: true, force: true }).catch(error =>
      log(`update-downloads ${error.message}`),
    );
  }
}
