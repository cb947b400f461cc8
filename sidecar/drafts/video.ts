/*
 * Builds a three-shot script for a 15-second clip from the draft's title and first attributes, and
 * passes it to `modelAnswer`. A draft without a main image is refused before anything is composed.
 */
import { NO_MAIN_IMAGE, type SingleImageOrder, type VideoText } from '../../contract/images/single-image.ts';
import { requiredText } from '../../contract/payload.ts';
import { rowsOf, trimmed } from '../../contract/readiness/draft-parts.ts';
import { modelAnswer } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

const TITLE = '15秒商品短片';
const MOST_DETAILS = 2;

/** Proposes the shots of a short video from the product's name and its first attributes. */
export function proposeVideo(order: SingleImageOrder, sidecar: Sidecar): Promise<VideoText> {
  const { id, form, assets } = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  if (!assets.some(({ category }) => category === 'main')) throw refuse(NO_MAIN_IMAGE, 'no_image');
  // A blank title leaves "商品" in the first shot and `TITLE` as the clip's title.
  const name = trimmed(form.title);
  // Blank values go before the cut, so they use up no place: of "", "棉" and "30cm", the last two
  // are shown.
  const details = rowsOf(form.attributes)
    .filter(({ value }) => trimmed(value))
    .slice(0, MOST_DETAILS)
    .map(({ name, value }) => `${trimmed(name)}：${trimmed(value)}`);
  const shots = [
    `0-5秒：${name || '商品'}完整出现在画面中央，镜头慢慢推近`,
    `5-10秒：近景展示细节${details.length > 0 ? `，字幕“${details.join('、')}”` : ''}`,
    '10-15秒：商品放在日常使用的环境里，最后停在正面',
  ];
  const script = shots.map((shot, index) => `${index + 1}. ${shot}`).join('\n');
  return modelAnswer({ id, title: name || TITLE, script, note: '本机示例，未调用模型' }, sidecar);
}
