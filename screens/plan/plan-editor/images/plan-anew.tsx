import { RunButton } from '../../../kit/actions/index.ts';
import { Card, ModelPrice } from '../../../kit/page/index.ts';
import { generatePlan } from '../../generate-plan.ts';
import { untilLeft } from '../../open-product/until-left.ts';
import type { Editor } from '../editor.ts';
import { shownPlan } from '../shown-plan.ts';
import { keep } from '../unsaved.ts';
import { savedWish } from './detail-images.ts';
import { savedForm } from './marketing-form.ts';

/** What the seller had chosen for an adopted plan stands in the forms of the next one, so that they only change a part of it. */
async function planAgain({ product, facts }: Editor): Promise<void> {
  const [marketing_image, detail_images] = [savedForm(facts.plan ?? {}), savedWish(facts.plan ?? {})];
  if (!(await generatePlan(product)) || !facts.isAdopted) return;
  const { job } = product.state();
  const plan = (job && shownPlan(job).plan) ?? {};
  keep(product, 'marketing_image', marketing_image, savedForm(plan));
  keep(product, 'detail_images', detail_images, savedWish(plan));
}

/**
 * The program has chosen the images of a first plan, and an adopted one stays as it is. Only in a plan that is generated anew
 * can the seller choose some.
 */
export function PlanAnew({ editor }: { editor: Editor }) {
  const { product, state, facts } = editor;
  return (
    <Card title="自己选图片">
      <p className="hint">
        {facts.isAdopted
          ? '方案已采用。要换图片、卡片或场景，请重新生成方案。选过的都会留着，改好再保存。'
          : '现在的图片由软件选好。要自己选卡片和详情图，或让AI画场景，请重新生成方案。'}
        你定的文案保留，图片会重新规划。
      </p>
      <div className="controls">
        <RunButton
          uiRole="functional"
          disabled={!state.editable}
          run={() => untilLeft(product, () => planAgain(editor))}
        >
          重新生成方案
        </RunButton>
        <span className="hint">
          约 2 分钟。
          <ModelPrice />。{facts.isAdopted && '生成后要重新采用。'}
        </span>
      </div>
    </Card>
  );
}
