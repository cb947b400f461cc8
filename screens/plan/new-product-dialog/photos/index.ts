import { asText, isRecord } from '../../../../contract/payload.ts';
import { faultSentences } from '../../../../contract/products/photo-fault.ts';
import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../../contract/products/photo-roles.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { type Followed, followedState } from '../../../kit/followed-state.ts';
import { onlyNewest } from '../../../kit/only-newest.ts';
import { settleTyping } from '../../../kit/unsaved-texts.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { lookText, type PhotosForCreation, photosForCreation, rolesText } from './for-creation.ts';
import { type ChosenImage, faultOf, fromFile, fromText, handOver, refusalOfAll } from './hand-over.ts';
import { type IntakePhoto, withRole } from './photo-role-and-skus.ts';
import type { ProductLook } from './product-look.ts';
import { createRecognition } from './recognition.ts';
import { withSkusByName } from './skus-by-name.ts';
import { type TemplatePhoto, withTemplate } from './template-photos.ts';

export type { IntakePhoto } from './photo-role-and-skus.ts';
export { PhotoSection } from './photo-section.tsx';
export { type TemplatePhoto, templatePhotos } from './template-photos.ts';

/** What is known about the new product beside its photos. */
export interface PhotoSubject {
  /** Another one each time the dialog opens. */
  request_id: string;
  name: string;
  materials: string;
  skus: readonly IntakeSkuRow[];
  templatePhotos: readonly TemplatePhoto[];
  /** A template is still to be read. The photos are recognised with what it says, because each time is paid for. */
  isArriving: boolean;
}

export interface PhotosState {
  photos: readonly IntakePhoto[];
  /** How many times the seller has chosen files that are still being looked at. On a network drive, this takes long. */
  choices: number;
  /** Files that were not taken, each with its reason. */
  refusals: readonly string[];
  /** When the recognition that runs has begun, in milliseconds since the epoch. */
  recognizing: number | null;
  /** Why the creation has to wait, for the seller. Empty when it needn't. */
  waitsFor: string;
  /** What was recognised last. */
  receipt: IntakeReceipt | null;
  /** Why the last recognition brought nothing. */
  failure: string;
  /** What the seller has written about the product's look. It takes the place of what was recognised. */
  writtenLook: ProductLook | null;
  /** What the seller has confirmed, as text. When something of it changes, it isn't confirmed any more. */
  confirmedRoles: string;
  confirmedLook: string;
}

/** The photos of a new product. Nothing here throws: the section shows what has failed. */
export interface IntakePhotos extends Followed<PhotosState> {
  /** Begins with a new product. Of the attachments, the images are taken. */
  open(attachments?: readonly object[]): void;
  add(files: readonly File[]): Promise<void>;
  forgetRefusals(): void;
  remove(key: string): void;
  setRole(key: string, role: PhotoRole): void;
  setSkus(key: string, sku_ids: string[]): void;
  writeLook(look: ProductLook): void;
  confirmRoles(isConfirmed: boolean): void;
  confirmLook(isConfirmed: boolean): void;
  /** The SKUs are others, or the template says something else about the photos. */
  factsChanged(): void;
  /** Whether the seller has changed the product's texts since the photos were recognised. */
  hasNewText(): boolean;
  /** Recognises what failed last time, or all with the new texts. */
  recognizeAgain(): void;
  /** The seller doesn't want to wait for the recognition. Its result counts when it still comes in time. */
  goOn(): void;
  forCreation(): PhotosForCreation;
  /** The dialog was closed. Answers that come later are ignored. */
  close(): void;
}

const NO_PHOTOS: PhotosState = {
  photos: [],
  choices: 0,
  refusals: [],
  recognizing: null,
  waitsFor: '',
  receipt: null,
  failure: '',
  writtenLook: null,
  confirmedRoles: '',
  confirmedLook: '',
};

export function createIntakePhotos(subject: () => PhotoSubject): IntakePhotos {
  const { state, subscribe, change } = followedState(NO_PHOTOS);
  const openings = onlyNewest();
  const recognition = createRecognition({ subject, state, update });
  /** Says whether the dialog is still open for the same product. */
  let isOpen = openings.begin();
  let lastHandOver: Promise<unknown> = Promise.resolve();

  /** Every change goes through here, because the reason to wait and the SKUs by name follow from the rest. */
  function update(changed: Partial<PhotosState>): void {
    const { photos } = changed;
    const part = photos ? { ...changed, photos: withSkusByName(photos, subject().skus) } : changed;
    const next = { ...state(), ...part };
    const isArriving = next.choices > 0 || next.photos.some(({ handed }) => !handed);
    const isAwaited = next.recognizing !== null && recognition.isAwaited();
    change({ ...part, waitsFor: isArriving ? '正在读取照片' : isAwaited ? '正在识别照片' : '' });
  }

  /** Photos are named by the template, so each one that comes or goes can change what the others are. */
  function setPhotos(photos: readonly IntakePhoto[], part: Partial<PhotosState> = {}): void {
    update({ ...part, photos: withTemplate(photos, subject().templatePhotos, state().receipt) });
  }

  function updatePhoto(key: string, part: Partial<IntakePhoto>): void {
    const photos = state().photos.map(photo => (photo.ref_key === key ? { ...photo, ...part } : photo));
    update({ photos });
  }

  async function add(images: readonly ChosenImage[]): Promise<void> {
    const isWanted = isOpen;
    update({ choices: state().choices + 1 });
    const faults = await Promise.all(images.map(faultOf));
    if (!isWanted()) return;
    update({ choices: state().choices - 1 });
    const usable = images.filter((_, index) => !faults[index]);
    const refusals = faultSentences(
      images.flatMap(({ name }, index) => {
        const fault = faults[index];
        return fault ? { name, fault } : [];
      }),
    );
    const tooMany = refusalOfAll([...state().photos, ...usable]);
    if (tooMany || usable.length === 0) return update({ refusals: tooMany ? [tooMany] : refusals });

    const arriving = usable.map(image => ({ image, photo: newPhoto(image) }));
    setPhotos([...state().photos, ...arriving.map(({ photo }) => photo)], { refusals });
    const next = arriving.values();
    const receiveAll = async () => {
      for (const { image, photo } of next) await receive(image, photo, isWanted);
    };
    // While the host draws one, another is on its way.
    lastHandOver = lastHandOver.then(() => Promise.all([receiveAll(), receiveAll()]));
    await lastHandOver;
    if (isWanted()) recognition.recognize();
  }

  async function receive(
    image: ChosenImage,
    { ref_key }: IntakePhoto,
    isWanted: () => boolean,
  ): Promise<void> {
    const isThere = () => isWanted() && state().photos.some(photo => photo.ref_key === ref_key);
    if (!isThere()) return;
    let refusal = '';
    try {
      const { request_id } = subject();
      const handed = await handOver(image, { request_id, ref_key }, isThere);
      if (!handed || !isThere()) return;
      const known = state().photos.find(photo => photo.handed?.sha256 === handed.sha256);
      if (!known) return updatePhoto(ref_key, { handed });
      updatePhoto(known.ref_key, { otherNames: [...known.otherNames, image.name] });
      refusal = `发现重复图片：${image.name}，只保留一张`;
    } catch (failure) {
      refusal = `“${image.name}”没有添加：${userErrorText(failure)}`;
    }
    if (!isThere()) return;
    const { photos, refusals } = state();
    setPhotos(
      photos.filter(photo => photo.ref_key !== ref_key),
      { refusals: [...refusals, refusal] },
    );
  }

  return {
    state,
    subscribe,
    open(attachments = []) {
      isOpen = openings.begin();
      recognition.beginAnew();
      change(NO_PHOTOS);
      const images = attachments.filter(isRecord).filter(({ kind }) => kind === 'image');
      if (images.length > 0) void add(images.map(({ name, data }) => fromText(asText(name), asText(data))));
    },
    async add(files) {
      if (files.length > 0) await add(files.map(fromFile));
    },
    forgetRefusals: () => update({ refusals: [] }),
    remove(key) {
      setPhotos(
        state().photos.filter(({ ref_key }) => ref_key !== key),
        { refusals: [] },
      );
      recognition.recognize();
    },
    setRole(key, role) {
      update({ photos: withRole(state().photos, key, role) });
    },
    setSkus: (key, sku_ids) => updatePhoto(key, { sku_ids, sku_manual_override: true }),
    writeLook: writtenLook => update({ writtenLook }),
    confirmRoles: isConfirmed => update({ confirmedRoles: isConfirmed ? rolesText(state()) : '' }),
    confirmLook: isConfirmed => update({ confirmedLook: isConfirmed ? lookText(state()) : '' }),
    factsChanged() {
      setPhotos(state().photos);
      recognition.recognize();
    },
    hasNewText: recognition.hasNewText,
    recognizeAgain: recognition.recognizeAgain,
    goOn: recognition.goOn,
    forCreation() {
      settleTyping();
      return photosForCreation(state(), subject().skus);
    },
    close() {
      openings.dropOpen();
      recognition.end();
      update({ recognizing: null });
    },
  };
}

function newPhoto({ name, size }: ChosenImage): IntakePhoto {
  return {
    ref_key: crypto.randomUUID(),
    name,
    otherNames: [],
    size,
    handed: null,
    role: 'unused',
    sku_ids: [],
    manual_override: false,
    sku_manual_override: false,
    template: { hasRole: false, sku_ids: [] },
    named_skus: [],
  };
}
