/*
 * Turns the failure reasons of a plan's slots into warnings, one for each text that the seller
 * reads. problemsOf groups the slots by that text, and wayOut picks the button from the group's
 * code and its first slot. The button then opens a section, the image itself or the photos.
 */
import { Alert } from 'antd';
import type { ConnectorPlanView } from '../../../../contract/images/making.ts';
import { imageNumbers } from '../../../../contract/images/planned-image.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { showSku } from '../../sections/texts/sku-focus.ts';

interface Props {
  editor: Editor;
  plan: ConnectorPlanView;
  /** Shows the image as it is planned. */
  change(image: string): void;
  /** Shows the photos that the images are made from. */
  changePhotos(): void;
}

type Problem = { reason: string; code: string; slots: ConnectorPlanView['slots'] };

/** By the codes of the reasons, where the seller settles them. All others are about a photo. */
const STYLE = /^(style_|layout_overlap|subject_too_small|product_too_large)/;
const TEXT = /^(text_|specification_|quantity_overflow|selling_point_)/;
/**
 * The lookahead keeps SKU codes about anchors and quantities out, so sku_anchor_missing matches
 * none of the three patterns and leads to the photos.
 */
const FACTS = /^(missing_|fact_|skus?_(?!anchor|quantity)|steps_|detail_fact_)/;

/** Why images can't be drawn from what is known of the product, each reason once. */
export function DrawingProblems({ editor, plan, change, changePhotos }: Props) {
  const { job, open, navigate } = editor;
  const wayOut = ({ code, slots: [slot] }: Problem): [label: string, take: () => unknown] => {
    // The order matters: a style code leads to the style for every kind of image, and only after
    // that does the kind decide.
    if (STYLE.test(code)) return ['改店铺风格', () => open('style')];
    if (TEXT.test(code) && slot?.kind !== 'sku') return ['修改这张', () => change(slot?.plan_image_id ?? '')];
    // The texts and facts of an SKU image are both settled in its specifications, so neither leads
    // to the image or the basic facts.
    if (slot?.kind === 'sku' && (TEXT.test(code) || FACTS.test(code)))
      return [
        '改规格',
        () => {
          showSku(job, slot.sku_ids[0] ?? '');
          return navigate('plan-copy');
        },
      ];
    return FACTS.test(code) ? ['补充资料', () => navigate('plan-basic')] : ['换照片', changePhotos];
  };
  return problemsOf(plan).map(problem => {
    const [label, take] = wayOut(problem);
    // Counted from 1 over all slots of the plan, so images without a failure keep their numbers.
    const numbers = imageNumbers(problem.slots.map(slot => plan.slots.indexOf(slot) + 1));
    return (
      <Alert
        key={problem.reason}
        className="alert-line"
        type="warning"
        showIcon
        title={`第 ${numbers} 张没有做成`}
        description={problem.reason}
        action={
          <ActionButton size="small" onClick={() => void take()}>
            {label}
          </ActionButton>
        }
      />
    );
  });
}

/**
 * A slot with two different reasons appears in two problems. Grouping goes by the translated text,
 * which makes it unique enough to be the React key; if codes differ within a group, the first one
 * decides the way out.
 */
function problemsOf({ slots }: ConnectorPlanView): Problem[] {
  const all = slots.flatMap(slot =>
    slot.failure_reasons.map(({ reason, code }) => ({ reason: sellerText(reason), code, slot })),
  );
  return [...Map.groupBy(all, ({ reason }) => reason).values()].map(same => ({
    reason: same[0]?.reason ?? '',
    code: same[0]?.code ?? '',
    slots: same.map(({ slot }) => slot),
  }));
}
