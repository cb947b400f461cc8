import type { ConnectorPlanView } from '../../../../contract/image-production.ts';
import { ActionButton } from '../../../kit/actions/index.ts';

interface Props {
  plan: ConnectorPlanView;
  /** Shows the image as it is planned. */
  change?(): void;
}

/** Drawn again, an image is the same. Only its photo and its texts make it another one. */
export function DrawnImage({ plan, change }: Props) {
  if (plan.state === 'accepted' || plan.state === 'working') return null;
  return (
    <section>
      <p className="hint">这张由本机用商品照片绘制，不收费。换照片或改文字后，再点“开始做图”。</p>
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
