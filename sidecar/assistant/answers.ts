import { WHICH_PRODUCT } from '../../contract/assistant.ts';
import { proposeTask } from '../commander.ts';
import { PROPOSED_TASK } from '../sample-commander-task.ts';
import type { Sidecar } from '../sidecar.ts';
import { proposeGroup } from './store-groups.ts';

export interface Answer {
  text: string;
  /** Prepares what the answer speaks of. The two are stored together. */
  act?(): void;
}

/** No language model is connected here. So there are only a few sentences that lead to something. */
const HELP = [
  '这台电脑没有连接语言模型，我只听得懂下面几句话：',
  '“写入 家居”：把各店铺的分组改为“家居”，你确认后才写入',
  '“计划”：列出一个分步执行的任务，你确认后才执行',
  '“只改当前商品的标题”：先在“商品方案”里打开一个商品，再说这句话',
].join('\n');

const PARTS_OF_PRODUCTS = /标题|主图|详情图|SKU|规格|卖点|文案/i;
/** Some sellers copy a sentence with its quotation marks. */
const AROUND = /^[\s“”"'‘’]+|[\s“”"'‘’。.！!]+$/g;

export function answerTo(content: string, session_id: string, sidecar: Sidecar): Answer {
  const wish = content.replace(AROUND, '');
  const group = /^写入[\s:：]*(.+)$/s.exec(wish)?.[1]?.replace(AROUND, '');
  if (group) return proposeGroup(group, session_id, sidecar);
  if (wish === '计划')
    return {
      text: `已列出任务“${PROPOSED_TASK.title}”，还没有执行。\n请打开“历史记录”，核对步骤后再确认。`,
      act: () => void proposeTask(PROPOSED_TASK, sidecar),
    };
  return { text: PARTS_OF_PRODUCTS.test(wish) ? WHICH_PRODUCT : HELP };
}
