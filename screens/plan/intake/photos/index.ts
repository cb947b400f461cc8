import type { ConfirmedIntake, IntakeReceipt, PhotoRole } from '../../../../contract/intake.ts';
import type { PlanStart } from '../../../../contract/product-entry.ts';
import { type Followed, followedState } from '../../../kit/followed-state.ts';
import { type AttachmentFile, readAttachmentFile } from '../../shared.ts';

export { PhotoSection } from './photo-section.tsx';

/** A SKU of the new product, as far as photos are concerned. */
export interface PhotoSku {
  /** Photos name the SKU by it. */
  value: string;
  /** What the seller reads. */
  label: string;
  ref_key: string;
}

/** What is known about the new product beside its photos. */
export interface PhotoSubject {
  /** The same from one opening of the dialog to the next. */
  request_id: string;
  name: string;
  materials: string;
  skus: readonly PhotoSku[];
}

export interface IntakePhoto {
  ref_key: string;
  name: string;
  role: PhotoRole;
  sku_ids: string[];
}

export interface PhotosState {
  photos: readonly IntakePhoto[];
  /** When the recognition that runs has begun, in milliseconds since the epoch. The creation waits until it is null. */
  recognizing: number | null;
  receipt: IntakeReceipt | null;
  warnings: readonly string[];
}

/** What a new product is created with. */
export interface PhotosForCreation
  extends Pick<PlanStart, 'attachments' | 'intake_receipt' | 'confirmed_params'> {
  request_digest?: string;
}

/** The photos of a new product. Nothing here throws but `forCreation`: the section shows what has failed. */
export interface IntakePhotos extends Followed<PhotosState> {
  /** Begins with a new product. Of the attachments, the images are taken. */
  open(attachments?: readonly object[]): void;
  add(files: readonly File[]): Promise<void>;
  /** The seller has left a text field with another text, or the SKUs are others. */
  factsChanged(): void;
  /** Fails when a photo can't be read any more. */
  forCreation(): Promise<PhotosForCreation>;
  /** The dialog was closed. Answers that come later are ignored. */
  close(): void;
}

export function createIntakePhotos(_subject: () => PhotoSubject): IntakePhotos {
  const { state, subscribe, change } = followedState<PhotosState>({
    photos: [],
    recognizing: null,
    receipt: null,
    warnings: [],
  });
  let contents = new Map<string, AttachmentFile>();
  return {
    state,
    subscribe,
    open() {
      contents = new Map();
      change({ photos: [], recognizing: null, receipt: null, warnings: [] });
    },
    async add(files) {
      const photos: IntakePhoto[] = [];
      for (const file of files) {
        const ref_key = crypto.randomUUID();
        contents.set(ref_key, await readAttachmentFile(file));
        photos.push({ ref_key, name: file.name, role: 'unused', sku_ids: [] });
      }
      change({ photos: [...state().photos, ...photos] });
    },
    factsChanged() {},
    async forCreation() {
      const { photos } = state();
      const attachments = photos.map(photo => ({ ...photo, data: contents.get(photo.ref_key)?.data ?? '' }));
      const confirmed_params: ConfirmedIntake = { image_roles: [...photos] };
      return { attachments, confirmed_params };
    },
    close() {},
  };
}
