/*
 * Gives the trimmed `content` as the direction, or a fixed one if that is empty.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import { asText } from '../../../contract/payload.ts';

const USUAL_DIRECTION = '基于本款已确认商品事实生成可执行商品方案；不得补造未确认信息。';

export function directionOf({ content }: Payload): string {
  return asText(content).trim() || USUAL_DIRECTION;
}
