import { PICTURE_EXTENSIONS } from '../../contract/images/formats.ts';
import { MOST_PRODUCT_FILES } from '../../contract/limits.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host } from '../collaborators.ts';
import { chooseConfirmationRecord } from '../sku-claims-file.ts';

type Answer<P, R> = (payload: P, host: Host) => R | Promise<R>;

/** First, the seller chooses the files for a product. With a `target`, it is one image for this place. */
export function withChosenFiles<P extends object, R>(answer: Answer<P, R>): Answer<P, R | null> {
  return async (payload, host) => {
    const { target } = payload as { target?: unknown };
    const files = await host.desktop.chooseFiles(
      target
        ? { title: '选择照片', filters: [{ name: '图片', extensions: PICTURE_EXTENSIONS }] }
        : { title: '添加照片或资料', multiple: true },
    );
    // The first ones would take all places of the product for ever.
    if (files && files.length > MOST_PRODUCT_FILES)
      throw refuse(
        `选了 ${files.length} 个文件，每个商品最多 ${MOST_PRODUCT_FILES} 个，所以都没有添加。请只选要用的`,
      );
    return files && answer({ ...payload, files }, host);
  };
}

/** First, the seller chooses the file that confirms the claims in SKU texts, if the command needs it. */
export function withConfirmationRecord<P extends object, R>(
  answer: Answer<P, R>,
  needsRecord = (_: P) => true,
): Answer<P, R | null> {
  return async (payload, host) => {
    if (!needsRecord(payload)) return answer(payload, host);
    const chosen = await chooseConfirmationRecord(host.desktop);
    return chosen && answer({ ...payload, ...chosen }, host);
  };
}
