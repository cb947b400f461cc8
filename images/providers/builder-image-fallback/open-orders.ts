import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type ImageScene,
  MAYBE_CHARGED,
  type PatternKind,
  type SingleImageCategory,
} from '../../../contract/images/single-image.ts';
import { isRecord } from '../../../contract/payload.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import {
  DamagedFileError,
  keepDamagedFile,
  readJson,
  removeIfPresent,
  replaceFile,
} from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { ImageRequest } from '../multi-link-image-provider/order-types.ts';

/** What the seller wants. Until it is there, the same wish costs nothing more, also when the listing has changed. */
export interface Wish {
  /** The listing draft. */
  id: string;
  scene: ImageScene;
  option?: PatternKind;
  category: SingleImageCategory;
}

/** An order that may be paid, and whose image isn't in the listing yet. */
export interface OpenOrder extends Wish {
  /** In milliseconds since the epoch. */
  ordered_at: number;
  request: ImageRequest;
}

export interface OpenOrders {
  /** Without those that can't be read. `find` tells why. */
  list(): Promise<OpenOrder[]>;
  /** Fails once when the order is damaged: it may be paid. */
  find(wish: Wish): Promise<OpenOrder | undefined>;
  /** Replaces an earlier order for the same wish. */
  store(order: OpenOrder): Promise<void>;
  /** Never fails. What another program blocks is settled with the next order for the same wish. */
  remove(wish: Wish): Promise<void>;
}

const LARGEST = 64 * 1024;
const EXTENSION = '.json';

export function openOrders(state: string): OpenOrders {
  const folder = join(state, 'image-connector/single');
  const fileOf = (wish: Wish) => join(folder, keyOf(wish) + EXTENSION);

  async function read(file: string): Promise<OpenOrder | undefined> {
    const order = await readJson(file, { limit: LARGEST });
    if (order === undefined || isOrder(order)) return order;
    throw new DamagedFileError('The file has no order');
  }

  return {
    async list() {
      const names = await readdir(folder).catch(() => []);
      const files = names.filter(name => name.endsWith(EXTENSION)).map(name => join(folder, name));
      const orders = await Promise.all(files.map(file => read(file).catch(() => undefined)));
      return orders.filter(order => order !== undefined);
    },
    async find(wish) {
      const file = fileOf(wish);
      try {
        return await read(file);
      } catch (error) {
        if (!(error instanceof DamagedFileError)) throw error;
        await keepDamagedFile(file);
        throw refuse(`上一张图片的记录已损坏，${MAYBE_CHARGED}`);
      }
    },
    store: order => replaceFile(fileOf(order), JSON.stringify(order)),
    remove: wish => removeIfPresent(fileOf(wish)).catch(() => {}),
  };
}

export function keyOf({ id, scene, option, category }: Wish): string {
  return writtenDigest({ id, scene, option, category });
}

function isOrder(value: unknown): value is OpenOrder {
  return isRecord(value) && isRecord(value.request) && typeof value.request.request_id === 'string';
}
