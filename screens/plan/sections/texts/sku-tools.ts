import type { Draft } from '../../../../contract/listings/drafts.ts';
import type { RunAction } from '../../../builder/draft-editor/index.ts';
import type { SkuTableItem } from '../../../builder/sku-table/item.ts';
import type { RunSkuCopy, SkuCopyHost } from '../../../builder/sku-texts/product.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import type { ActionContent, OpenProduct, PlannedJob } from '../../open-product/index.ts';

/** Where the tools below the table show how they ended. */
export const SKU_TOOLS_PLACE = 'copy.sku_tools';

/** The product's draft, with what is known about the product beside it. */
export function draftOf({
  id,
  builder_id,
  code,
  revision,
  form,
  assets,
  preparation,
}: PlannedJob): SkuTableItem {
  const draft: Draft = { id, code: code ?? '', revision, state: 'editing', phase: 'editing', form, assets };
  return { ...draft, builder_id, preparation };
}

/** What the tools of the SKU table need of the page. */
export function skuTools(product: OpenProduct): { act: RunAction; copyProps: SkuCopyHost } {
  function shown(): PlannedJob {
    const { job } = product.state();
    if (!job) throw new Error('商品资料还没有读取，请稍候');
    return job;
  }

  async function act<R>(
    task: (draft: Draft) => R | Promise<R>,
    label?: string,
  ): Promise<Awaited<R> | undefined> {
    product.tell(SKU_TOOLS_PLACE, null);
    try {
      await product.saveEdits();
      const result = await task(draftOf(shown()));
      if (label) product.tell(SKU_TOOLS_PLACE, { kind: 'success', text: `${label}已完成` });
      return result;
    } catch (failure) {
      product.tell(SKU_TOOLS_PLACE, { kind: 'error', text: userErrorText(failure) });
      return undefined;
    }
  }

  const runAction: RunSkuCopy = async (type, content) => {
    const answer = await product.act(type, content as ActionContent<typeof type>, {
      place: SKU_TOOLS_PLACE,
      work: type === 'sop.preparation_sku_copy_candidates' ? '正在写SKU文案的前后缀' : undefined,
    });
    const { [SKU_TOOLS_PLACE]: outcome } = product.state().outcomes;
    if (answer !== undefined || !outcome || outcome.kind === 'success') return answer;
    // The editor shows it beside the button that was pressed.
    product.tell(SKU_TOOLS_PLACE, null);
    throw new Error(outcome.text);
  };

  return { act, copyProps: { getJob: async () => shown(), runAction } };
}
