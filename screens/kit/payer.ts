import { BUILTIN_IMAGE_PROFILE, type ImageProfile } from '../../contract/images/channels.ts';
import { invokeInBackground } from './command.ts';
import { useAnswer } from './use-answer.ts';

/** Whether images are only simulated, so that nobody pays for them. */
export function useSimulation(): boolean {
  const app = useAnswer('app.info', () => invokeInBackground('app.info'));
  return app.content?.image_simulation ?? false;
}

/** Why the program's own key makes no images. The seller can't replace it, or top up its account. */
export const BUILTIN_REFUSALS = {
  key: '软件自带的密钥被拒绝，请联系提供软件的人。',
  quota: '软件自带的密钥今天的额度已用完，请明天再试。',
  busy: '软件自带的图片服务太忙，请稍后再试。',
};

/** Who pays for an image from this channel, and the seller's own note about its price. */
export function payerOf({ id, name, price_note }: Pick<ImageProfile, 'id' | 'name' | 'price_note'>): string {
  const payer = id === BUILTIN_IMAGE_PROFILE ? '由软件自带的密钥付费' : `由你的“${name}”付费`;
  return [payer, price_note].filter(Boolean).join(' · ');
}
