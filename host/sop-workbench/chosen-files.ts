import type { Payload } from '../../contract/commands/index.ts';
import { IMAGE_EXTENSIONS } from '../../contract/image-formats.ts';
import type { Host } from '../collaborators.ts';
import { chooseConfirmationRecord } from '../confirmation-record.ts';

type Answer = (payload: Payload, host: Host) => unknown;

/** Has the seller choose files that are added to a product, or the one picture that takes the place of `target`. */
export function withChosenFiles(add: Answer): Answer {
  return async (payload, host) => {
    const files = await host.desktop.chooseFiles(
      payload.target
        ? { title: '选择要绑定的图片', filters: [{ name: '图片', extensions: IMAGE_EXTENSIONS }] }
        : { title: '选择商品资料', multiple: true },
    );
    return files && add({ ...payload, files }, host);
  };
}

/** Has the seller choose the record that confirms the claims of SKU texts, for the action that needs it. */
export function withConfirmationRecord(answer: Answer, needsRecord = (_: Payload) => true): Answer {
  return async (payload, host) => {
    if (!needsRecord(payload)) return answer(payload, host);
    const chosen = await chooseConfirmationRecord(host.desktop);
    return chosen && answer({ ...payload, ...chosen }, host);
  };
}
