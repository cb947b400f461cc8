import type { ImageChange, ImageSlot } from '../../contract/rounds/state.ts';
import { ask } from '../kit/actions/index.ts';
import type { OpenRound } from './open-round/index.ts';

interface Step {
  /** What its button says. */
  text: string;
  run(): Promise<unknown>;
}

/**
 * The one step that makes sense for an image that isn't being made. The outcome of its newest request decides: what may be paid
 * is asked for, which costs nothing, and when that has found nothing, the seller is asked before it may be paid again.
 */
export function nextStep(round: OpenRound, linkId: string, slot: ImageSlot, change?: ImageChange): Step {
  const image = { link_id: linkId, slot_id: slot.slot_id };
  const redraw = { ...image, operation: 'redraw' } as const;
  switch ((change ?? slot).request.state) {
    case 'unknown': {
      const operation = change ? 'query_redraw' : 'query_origin';
      return { text: '查询', run: () => round.act('v2_image', { ...image, operation }) };
    }
    case 'not_found':
      return {
        text: '再画一张',
        async run() {
          const isAgreed = await ask({
            title: '再画一张图片？',
            content: `图片服务没有找到“图片${slot.display_index}”上次的结果。上次那张可能已经收费，再画一张会再收一次。`,
            okText: '再画一张',
            cancelText: '返回',
            danger: true,
          });
          if (isAgreed) await round.act('v2_image', { ...redraw, again: true });
        },
      };
    default:
      return { text: '重画', run: () => round.act('v2_image', redraw) };
  }
}
