import { factText } from '../../../contract/products/confirmed-facts.ts';
import type { PromptContext } from './context.ts';
import { STRATEGIES } from './image-kinds.ts';
import { photoLines } from './photo-instructions.ts';

/** What each kind of setting has to leave room for. */
const ROOM = {
  scene: '构图简单，要紧的东西在正中，裁掉上下两边、缩到很小也看得出是哪里。',
  background:
    '画面中下部是空着的台面或地面，后面虚化，细节少：商品以后放在那里。台面和后面同参考图里的商品深浅分明，商品放上去一眼就能看清。',
};

/** What a model is told about a setting. It knows the product only to match its light and its colours. */
export function settingPrompt(context: PromptContext): string {
  const { input, slot, strategy } = context;
  const kind = strategy === 'scene' ? 'scene' : 'background';
  const about = factText(slot.scene);
  return [
    `为「${input.name}」画${STRATEGIES[kind]}，像实拍的照片。`,
    about && `让人想到：${about}。`,
    '只画环境：真实的地点、自然的光线，最多三件日常物品。',
    '不画商品本身，不画同类商品，也不画它的包装和零件。',
    '画面里没有文字、字母、数字、标志、水印和人脸。',
    ROOM[kind],
    photoLines(context),
    `画幅${slot.width}:${slot.height}，铺满画面。`,
  ]
    .filter(line => line)
    .join('');
}
