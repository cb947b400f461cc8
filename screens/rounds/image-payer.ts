import { BUILTIN_IMAGE_PROFILE } from '../../contract/images/channels.ts';
import { NOTHING_PAID } from '../../contract/images/costs.ts';
import { invokeInBackground } from '../kit/command.ts';
import { payerOf, useSimulation } from '../kit/payer.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { useAnswer } from '../kit/use-answer.ts';

export interface ImagePayer {
  /** For the seller, also that nobody pays. */
  payer: string;
  /** Without a key, no images can be made. */
  lacksKey: boolean;
  isSimulated: boolean;
  /** Until the channel is read, the other values are those of the usual case. */
  isKnown: boolean;
  failure: string | undefined;
  read(): void;
}

/** Why nothing can be pressed that would only make images. */
export const NO_KEY = '软件自带的图片渠道还没有密钥';

/** Who pays for the images of a link. They always come from the channel that is built in. */
export function useImagePayer(): ImagePayer {
  const isSimulated = useSimulation();
  const { content, failure, read } = useAnswer('sop.image_profiles', () =>
    invokeInBackground('sop.image_profiles', {}, READ_LIMIT),
  );
  const channel = content?.find(({ id }) => id === BUILTIN_IMAGE_PROFILE);
  return {
    payer: isSimulated ? NOTHING_PAID : payerOf(channel ?? { id: BUILTIN_IMAGE_PROFILE, name: '' }),
    lacksKey: !isSimulated && content !== undefined && !channel?.has_key,
    isSimulated,
    isKnown: content !== undefined,
    failure,
    read,
  };
}
