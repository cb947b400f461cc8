import { categoryNames, storeOptions } from '../../../contract/listings/drafts.ts';
import { ask } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { PLAN_PLACE } from '../generate-plan.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';

/** What a store says about a product. The seller can answer for it when its page can't be read. */
export interface StoreVerdict {
  isVerified: boolean;
  /** Why it isn't. Empty when nobody has asked the store yet. */
  problem: string;
  /** The store can be asked. */
  canAsk: boolean;
}

export function storeVerdict({ form, preparation }: PlannedJob): StoreVerdict {
  const { options, issues = [] } = preparation;
  return {
    isVerified: !issues.some(({ field }) => field === 'options'),
    problem: options?.error ? userErrorText(options.error) : '',
    canAsk: Boolean(form.store_id && form.spec1) && categoryNames(form).every(Boolean),
  };
}

export function verifyStore(product: OpenProduct) {
  const options = { place: PLAN_PLACE, work: '正在核对店铺要求' };
  return product.act('sop.preparation_verify_store', {}, options);
}

/** The seller has looked at the store's page themselves. */
export async function confirmStore(product: OpenProduct): Promise<void> {
  const { form } = product.state().job ?? {};
  if (!form) return;
  const names = [form.spec1, form.spec2].filter(Boolean).join('、');
  const agreed = await ask({
    title: '自己确认店铺要求',
    content: `请在店铺后台的“发布新商品”页核对：类目是 ${categoryNames(form).join(' / ')}，规格名称可以用 ${names}。`,
    okText: '确认无误',
    cancelText: '返回',
  });
  if (!agreed) return;
  const confirmation = { options_confirmation: { selection: storeOptions(form) }, basics_only: true };
  await product.act('sop.preparation_confirm', confirmation, { place: PLAN_PLACE });
}
