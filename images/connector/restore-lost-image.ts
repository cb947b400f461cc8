import { isDrawnHere } from '../../contract/images/costs.ts';
import { partsOf } from '../../contract/images/painted-parts.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { currentDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { insideFolder } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Connector } from './connector-options.ts';
import { drawSlotImage } from './draw-image.ts';
import { storePicture } from './fit-received-picture.ts';
import { orderFor } from './image-request.ts';
import type { AttemptedSlot, ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { numberOf } from './problem-texts.ts';

/** An image that is there can be deleted or changed by anybody. It comes back for nothing. Returns whether it had to. */
export async function requireImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<boolean> {
  const { path = '', sha256 } = slot.asset ?? {};
  const file = insideFolder(request.output_directory, path);
  if ((await currentDigest(file, connector.known)) === sha256) return false;
  await restoreImage(plan, slot, request, connector).catch(cause => {
    const lost = `第 ${numberOf(slot, plan.slots)} 张图片的文件已被改动或删除，没有恢复成功：${messageOf(cause)}`;
    throw Object.assign(refuse(`${lost}。也可以在图片规划里修改或删除这一张，再重新做图`), { cause });
  });
  return true;
}

/** The engine still has the paid picture. */
async function restoreImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  request: ProductionRequest,
  connector: Connector,
): Promise<void> {
  if (isDrawnHere(slot.production)) {
    for (const part of partsOf(slot)) await requireImage(plan, part, request, connector);
    const drawn = await drawSlotImage(plan, slot, request, connector);
    if (drawn.state !== 'made') throw refuse(drawn.error);
    return;
  }
  if (slot.replacement) throw refuse('它是另外制作后替换进来的');
  if (slot.asset?.auxiliary_label) throw refuse('它带有在本机写入的AI标识');
  const order = orderFor(plan, slot as AttemptedSlot, request.input);
  const result = await connector.provider.generate({ ...order, query_only: true });
  await storePicture(result, plan, slot, request, connector);
}
