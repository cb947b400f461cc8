import type { IntakeRequest } from '../../../../contract/products/photo-recognition.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { onlyNewest } from '../../../kit/only-newest.ts';
import { NO_LIMIT } from '../../../kit/time-limit.ts';
import type { PhotoSubject, PhotosState } from './index.ts';
import { withRecognized } from './photo-role-and-skus.ts';

interface Photos {
  subject(): PhotoSubject;
  state(): PhotosState;
  update(part: Partial<PhotosState>): void;
}

/** Has a model recognise the photos of a new product, which is paid for. */
export function createRecognition({ subject, state, update }: Photos) {
  const answers = onlyNewest();
  /** The last photos and SKUs that were sent to be recognised. */
  let lastInputs = '';
  let lastText = '';
  /** The seller has been waiting for too long. They aren't asked to do so again until the model answers. */
  let isPatient = true;

  function textAbout({ name, materials }: PhotoSubject): string {
    return `${name}\n${materials}`;
  }

  /** The same photos and SKUs are never sent twice by itself, whatever the seller types. */
  function recognize(): void {
    const { photos } = state();
    if (photos.length === 0) {
      answers.dropOpen();
      lastInputs = '';
      update({ recognizing: null, receipt: null, failure: '' });
      return;
    }
    const { skus, request_id, isArriving } = subject();
    // The last one to arrive begins it.
    if (isArriving || photos.some(({ handed }) => !handed)) return;
    const inputs = JSON.stringify([photos.map(({ handed }) => handed?.sha256), skus]);
    if (inputs === lastInputs) return;
    lastInputs = inputs;
    const text = textAbout(subject());
    lastText = text;
    const images = photos.map(({ handed, size, otherNames, template, named_skus, ...photo }) => ({
      ...photo,
      sha256: handed?.sha256,
    }));
    void receiveAnswer({ request_id, images, skus: [...skus], text });
  }

  async function receiveAnswer(request: IntakeRequest): Promise<void> {
    const isNewest = answers.begin();
    update({ recognizing: Date.now(), failure: '' });
    try {
      const receipt = await invokeInBackground('sop.preparation_intake_recognize', request, NO_LIMIT);
      if (!isNewest()) return;
      isPatient = true;
      update({ photos: withRecognized(state().photos, receipt), receipt, recognizing: null });
    } catch (failure) {
      if (isNewest()) update({ recognizing: null, failure: userErrorText(failure) });
    }
  }

  return {
    recognize,
    /** Whether the seller has written something else since. */
    hasNewText: () => lastInputs !== '' && textAbout(subject()) !== lastText,
    recognizeAgain(): void {
      lastInputs = '';
      isPatient = true;
      recognize();
    },
    /** The seller doesn't want to wait for an answer. */
    goOn(): void {
      isPatient = false;
      update({});
    },
    /** Whether the seller waits for answers. */
    isAwaited: () => isPatient,
    /** For another product. */
    beginAnew(): void {
      answers.dropOpen();
      lastInputs = '';
      isPatient = true;
    },
    /** An answer that comes later is ignored. */
    end: answers.dropOpen,
  };
}
