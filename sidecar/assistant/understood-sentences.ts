import { proposeTask } from '../commander.ts';
import { PROPOSED_TASK } from '../sample-commander-task.ts';
import type { Sidecar } from '../sidecar.ts';
import { openProposal, proposeJob } from './agreed-changes.ts';
import { proposeGroup } from './store-groups.ts';

export interface Answer {
  text: string;
  /** Prepares what the answer speaks of. The two are stored together. */
  act?(): unknown;
}

/** No language model is connected here. So there are only a few sentences that lead to something. */
const HELP = [
  '这台电脑没有连接语言模型，我只听得懂下面几句话：',
  '“写入 家居”：把各店铺的分组改为“家居”，你确认后才写入',
  '“ST04的分组改为宠物”：只改这家店铺，也可以写几家',
  '“计划”：列出一个示例任务，看看怎样分步执行',
  '“只改当前商品的标题”：重写“商品方案”里打开的那个商品的标题',
].join('\n');

/** “写入飞书” names no group. */
const GROUP = /^(?:写入(?=[\s:：“"'‘])|(.{0,60})分组(?:改成|改为|设为))[\s:：]*(.+)$/;
/** “写入 怎么用” and “分组改为家居了吗” name no group, unless the seller has put it into quotation marks. */
const DOUBTFUL_GROUP = /[，,。；;？?\s吗么怎]|吧$/;
const WHICH_GROUP = '没有听懂分组的名称。请给它加上引号，例如：写入“家居”';
const PLAN = /^(?:[列做写给出].{0,3})?计划$/;
/** What the plan of a product has, and the seller can change there. */
const PARTS_OF_PRODUCTS = /标题|图|SKU|规格|卖点|文案|价|库存/i;
const PRODUCT_HELP = [
  '可以说“修改本款标题”或“优化本款SKU文案”。',
  '“本款”是当前商品，也可以换成商品名称。',
  '图片、价格、库存等请自己改：有方案的商品在“商品方案”，直接填写的在“商品填写”。',
  '已经上架的商品，请到店铺后台修改。',
].join('\n');

/** Some sellers copy a sentence with its quotation marks. */
const AROUND = /^[\s“”"'‘’]+|[\s“”"'‘’。.！!]+$/g;

export function answerTo(content: string, session_id: string, sidecar: Sidecar): Answer {
  const wish = content.replace(AROUND, '');
  const [, whose = '', named = ''] = GROUP.exec(wish) ?? [];
  const group = named.replace(AROUND, '');
  const isQuoted = /^[“"'‘]/.test(named) && !/[“”"'‘’]/.test(group);
  if (group && !isQuoted && DOUBTFUL_GROUP.test(group)) return { text: WHICH_GROUP };
  if (group) {
    const { text, proposal } = proposeGroup({ wish: content, whose, group }, sidecar.records);
    if (!proposal) return { text };
    const replaced = openProposal(sidecar.records, session_id);
    return {
      text: replaced ? `${text}\n前一项没有确认，已经放弃：${replaced.title}。` : text,
      act: () => proposeJob(proposal, session_id, sidecar),
    };
  }
  if (PLAN.test(wish))
    return {
      text: `已列出一个示例任务：${PROPOSED_TASK.title}。\n请打开“历史记录”核对步骤，确认后才会执行。`,
      act: () => proposeTask(PROPOSED_TASK, sidecar),
    };
  return { text: PARTS_OF_PRODUCTS.test(wish) ? PRODUCT_HELP : HELP };
}
