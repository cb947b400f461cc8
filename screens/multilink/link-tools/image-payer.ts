import { BUILTIN_IMAGE_PROFILE } from '../../../contract/image-profiles.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { payerOf, useSimulation } from '../../kit/payer.ts';
import { useAnswer } from '../../kit/use-answer.ts';

/** Who pays for the images of a link. They always come from the channel that is built in. */
export function useImagePayer(): { payer: string; lacksKey: boolean } {
  const isSimulated = useSimulation();
  const channels = useAnswer('sop.image_profiles', () => invokeInBackground('sop.image_profiles'));
  const channel = channels.content?.find(({ id }) => id === BUILTIN_IMAGE_PROFILE);
  return {
    payer: isSimulated ? '模拟图片，不收费' : payerOf(channel ?? { id: BUILTIN_IMAGE_PROFILE, name: '' }),
    lacksKey: !isSimulated && channels.content !== undefined && !channel?.has_key,
  };
}
