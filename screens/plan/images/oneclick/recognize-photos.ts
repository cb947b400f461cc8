import type { RecognizedIntake } from '../../../../contract/products/photo-recognition.ts';
import { REVISION_CONFLICT } from '../../../../contract/recognized-messages.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { NO_LIMIT } from '../../../kit/time-limit.ts';
import { failureText } from '../../../kit/ui-report.ts';
import type { OpenProduct } from '../../open-product/index.ts';

/** After one that has failed, `retry` asks for another one. It needs a new id. */
interface Request {
  request_id: string;
  retry?: true;
}

/** Has a model say what the product's photos show. */
export async function recognizePhotos(
  product: OpenProduct,
  request: Request,
  isRepeated = false,
): Promise<RecognizedIntake> {
  const { job } = product.state();
  if (!job) throw new Error('商品资料还没有读取，请稍候');
  const { id, revision, preparation } = job;
  const shown = { id, revision, preparation_revision: preparation.revision, ...request };
  try {
    return await invokeInBackground('sop.preparation_oneclick_intake_recognize', shown, NO_LIMIT);
  } catch (failure) {
    // What follows from the seller's edits may have changed the product just before the click.
    if (isRepeated || !failureText(failure).includes(REVISION_CONFLICT)) throw failure;
    await product.read();
    return recognizePhotos(product, request, true);
  }
}
