import { KEY_REFUSED } from '../../../contract/images/single-image.ts';
import { IF_TRUSTED } from '../../../contract/recognized-messages.ts';
import { sellerText } from '../../../contract/seller-texts/index.ts';

/** What the seller can change in the image channel, by the words that a reason then has. */
const CHANNEL_STEPS = [
  [`${KEY_REFUSED}，`, '更换密钥'],
  ['密钥无法读取', '更换密钥'],
  ['下载域名', '设置渠道'],
  // Photos go to the seller's own storage before anything is painted from them.
  ['请检查桶权限', '设置渠道'],
  ['请检查网络与区域', '设置渠道'],
  ['还没有可用的图片渠道', '添加渠道'],
  ['在图片渠道里', '设置渠道'],
] as const;

/** Where a paid image lies that can't be fetched before the seller allows it. */
export function hostToAllow(reason: string): string | undefined {
  return reason.split(IF_TRUSTED)[1]?.split('，')[0];
}

/** The button that leads to the channel when images can't be made because of it. */
export function channelStep(reason: string): string | undefined {
  const shown = sellerText(reason);
  return CHANNEL_STEPS.find(([words]) => shown.includes(words))?.[1];
}
