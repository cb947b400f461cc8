import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { fileNameOf } from './finished-image-names.ts';

/** How many parts it has: as many as are planned, if the height suits them. Each is about square, or somewhat higher. */
export function screensOf(planned: number, { detail_height, detail_width }: ImagePromptSettings): number {
  const usual = Math.max(1, Math.round(detail_height / (detail_width * (4 / 3))));
  const most = Math.max(1, Math.floor(detail_height / (detail_width * 0.8)));
  return Math.max(usual, Math.min(planned, most));
}

/** How its parts become one image, and its files. */
export function longImage(screens: number, settings: ImagePromptSettings): string {
  const { detail_width, detail_height, slice_height, format } = settings;
  const isCut = isSliced(settings);
  const each = detail_height / screens;
  const isEven = Number.isInteger(isCut ? each / slice_height : each);
  const height = isEven ? `每屏高 ${each}` : `各屏高度按内容定，总高 ${detail_height}`;
  const cut = `按${detail_width}*${slice_height}顺序切片，末片保留剩余高度，不拉伸；只交切片，不用交整张`;
  const name = `${fileNameOf('detail', isCut ? '01' : '', settings)}.${format.toLowerCase()}`;
  return [
    ...(screens > 1 ? [`从上往下接成一张长图，${height}`] : []),
    ...(isCut ? [cut] : []),
    `文件名：${name}${isCut ? ' 起，从上往下编号' : ''}`,
  ].join('；');
}

export function isSliced({ include_detail, detail_height, slice_height }: ImagePromptSettings): boolean {
  return include_detail && slice_height > 0 && slice_height < detail_height;
}
