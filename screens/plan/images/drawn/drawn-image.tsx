import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { partsText } from '../../../../contract/images/painted-parts.ts';
import { ActionButton } from '../../../kit/actions/index.ts';

interface Props {
  plan: ConnectorPlanView;
  slot: ConnectorSlotView;
  /** Shows the image as it is planned. */
  change?(): void;
}

/** Drawn again, an image is the same. Only its photo and its texts make it another one. */
export function DrawnImage({ plan, slot, change }: Props) {
  if (plan.state === 'accepted' || plan.state === 'working') return null;
  const painted = partsText([slot]);
  return (
    <section>
      <p className="hint">
        {painted
          ? `这张由本机用商品照片和AI画的 ${painted}绘制。要重画，请点开图片下面的小图。`
          : '这张由本机用商品照片绘制，不收费。换照片或改文字后，再点“开始做图”。'}
      </p>
      {change && (
        <div className="controls">
          <ActionButton size="small" onClick={change}>
            改照片和文字
          </ActionButton>
        </div>
      )}
    </section>
  );
}
