/*
 * Builds the marketing main image from confirmed facts and product photos, and saves its recipe to
 * the plan. MarketingImage first checks that the plan has a slot for it and that there is enough
 * material, and only then shows the form. The form works on the unsaved input or, without any, on
 * what the plan holds, and recipeOf turns it into either a recipe or a problem. A problem blocks
 * saving, so the save buttons send only finished recipes. An adopted plan shows just the chosen
 * texts.
 */
import { Checkbox } from 'antd';
import type { ReactNode } from 'react';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { Card, EmptyState } from '../../../kit/page/index.ts';
import { same } from '../../../kit/record-parts.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { whyClosed } from '../shown-plan.ts';
import { SAVE_FIELDS } from '../unsaved-part.ts';
import { FactSelect, PhotoSelect } from './choices.tsx';
import { usePhotoPictures } from './photos.ts';
import {
  EMPTY_FORM,
  marketingSlots,
  materialsOf,
  parseFactChoice,
  recipeOf,
  savedForm,
  type T1Form,
  type T1FormCard,
  type T1Materials,
  type T1Text,
  TEXT_NAMES,
} from './t1-form.ts';

const TITLE = '营销主图';
/**
 * The key for the save's outcome, which the line at the foot of the form reads.
 */
const PLACE = 'editor.marketing_image';

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  plan: ProductPlan;
}

/** The main image that sells the product: its photo, three others and six short texts. */
export function MarketingImage({ product, job, plan }: Props) {
  const slots = marketingSlots(plan);
  // Without a slot to save into, the form would have no save button, so the card is left out.
  if (slots.length === 0) return null;
  const { preparation, form } = job;
  const materials = materialsOf(preparation.facts, preparation.attachments, form.skus);
  const missing = missingMaterials(materials);
  // Checked before the form is drawn, so RecipeForm can count on a primary photo, four photos and
  // at least one fact.
  if (missing.length === 0)
    return <RecipeForm product={product} job={job} plan={plan} materials={materials} />;
  return (
    <Card title={TITLE} note="T1">
      <EmptyState title="资料还不够制作营销主图" text={`请到“基础资料”补充：${missing.join('、')}。`} />
    </Card>
  );
}

/** What stands on the marketing image of an adopted plan. */
export function AdoptedMarketing({ plan }: { plan: ProductPlan }) {
  const { title, subtitle, cards, footer } = savedForm(plan);
  const texts = [title, subtitle, ...cards.map(({ fact }) => fact), footer];
  // A choice that can't be parsed, such as an empty one, adds nothing, so the joined line has no
  // gaps. If only title and footer are set, it shows those two.
  const lines = texts.flatMap(choice => parseFactChoice(choice)?.text ?? []);
  if (lines.length === 0) return null;
  return (
    <Card title={TITLE} note="T1">
      <p className="t1-texts">{lines.join(' · ')}</p>
    </Card>
  );
}

/** The image needs four different photos, one of them of the whole product. */
function missingMaterials({ facts, photos }: T1Materials): string[] {
  // Negative when photos are short. With 3 photos it is -1 and the seller is asked for 1 more;
  // with 6 it is 2 and nothing is asked. The primary photo counts among the four.
  const others = photos.length - 4;
  return [
    photos.some(({ isPrimary }) => isPrimary) ? '' : '一张产品主图',
    others < 0 ? `${-others} 张商品照片` : '',
    facts.length > 0 ? '' : '已确认的商品事实',
  ].filter(Boolean);
}

function RecipeForm({ product, job, plan, materials }: Props & { materials: T1Materials }) {
  const state = useProduct(product);
  const pictures = usePhotoPictures(job);
  const closed = whyClosed(state);
  const saved = savedForm(plan);
  // Once anything is edited, the whole form comes from the unsaved input, and the saved one serves
  // only for comparison.
  const form = state.unsaved.marketing_image ?? saved;
  const isEdited = !same(form, saved);
  const result = recipeOf(form, materials);
  // Empty when result is a recipe. On a form that wasn't edited, a problem means that the saved
  // choices no longer make a recipe, and the tag then reads 待更新.
  const problem = 'problem' in result ? result.problem : '';
  const { primary, cards } = form;
  // The photos picked so far, the main one first and then one per card. Each photo field gets this
  // list.
  const used = [primary, ...cards.map(({ asset }) => asset)];
  // An untouched form shows neither a status nor its problem as text. The save button still gives
  // the reason.
  const isEmpty = same(form, EMPTY_FORM);
  // Counts the cards with a scene made by AI, for the note on costs below the form.
  const scenes = cards.filter(({ generation }) => generation).length;

  function change(part: Partial<T1Form>): void {
    const next = { ...form, ...part };
    product.tell(PLACE, null);
    // Going back to the saved choices by hand clears the unsaved input, just as 放弃修改 does.
    product.keepInput({ marketing_image: same(next, saved) ? undefined : next });
  }
  // Replaces one card and leaves the others as they are. The cards are told apart by their place,
  // so that order must stay fixed.
  const changeCard = (index: number, part: Partial<T1FormCard>) =>
    change({ cards: cards.map((card, place) => (place === index ? { ...card, ...part } : card)) });

  // The id is that of the slot. The result can be sent as it is because the button is disabled
  // while it holds a problem.
  const save = (id: string) =>
    product.act(
      'sop.preparation_plan_copy_set',
      { image_recipes: [{ id, image_type: 'marketing_hero', recipe: result }] },
      { place: PLACE, saves: ['marketing_image'] },
    );

  // Title, subtitle and footer differ only in their field, which picks the label, the value and
  // the key that is changed.
  const text = (field: T1Text) => (
    <Line label={TEXT_NAMES[field]}>
      <FactSelect
        label={`T1${field}事实`}
        placeholder={`选择${TEXT_NAMES[field]}事实`}
        facts={materials.facts}
        disabled={Boolean(closed)}
        value={form[field]}
        change={choice => change({ [field]: choice })}
      />
    </Line>
  );
  // Shared by the photo fields. The field for the main photo passes its own photos after the
  // spread, which narrows the list to primary ones.
  const photos = { photos: materials.photos, pictures, used, disabled: Boolean(closed) };

  return (
    <Card
      title={TITLE}
      note={
        <>
          T1
          {!isEmpty && <StatusTag status={isEdited ? '未保存' : problem ? '待更新' : '已保存'} />}
        </>
      }
    >
      <p className="hint">按图片从上到下的顺序选择文字和照片。成图功能即将开放。</p>
      <div className="t1-form">
        {text('title')}
        {text('subtitle')}
        <Line label="主商品图">
          <PhotoSelect
            {...photos}
            label="T1真实主商品图"
            photos={materials.photos.filter(({ isPrimary }) => isPrimary)}
            value={primary}
            change={id => change({ primary: id })}
          />
        </Line>
        {cards.map(({ fact, asset, generation }, index) => {
          // Counted from 1 for the labels, while changeCard takes the index from 0.
          const name = `T1卡片${index + 1}`;
          return (
            <Line key={index} label={`卡片${index + 1}`}>
              <FactSelect
                label={`${name}事实`}
                placeholder="选择卡片文字"
                facts={materials.facts}
                disabled={Boolean(closed)}
                value={fact}
                change={choice => changeCard(index, { fact: choice })}
              />
              <PhotoSelect
                {...photos}
                label={`${name}素材`}
                value={asset}
                change={id => changeCard(index, { asset: id })}
              />
              <Checkbox
                aria-label={`${name}AI场景`}
                disabled={Boolean(closed)}
                checked={generation}
                onChange={({ target }) => changeCard(index, { generation: target.checked })}
              >
                AI场景
              </Checkbox>
            </Line>
          );
        })}
        {text('footer')}
      </div>
      {scenes > 0 && <p className="hint">{scenes} 张卡片由AI制作场景，制作时会产生费用。</p>}
      <div id={SAVE_FIELDS.marketing} tabIndex={-1}>
        {marketingSlots(plan).map(({ id, order }) => (
          <div key={id} className="controls">
            <span title={id}>目标槽位：主图 {order}</span>
            <RunButton
              uiRole="functional"
              disabled={Boolean(closed || problem)}
              disabledReason={closed || problem}
              run={() => save(id)}
            >
              保存 T1 卡片配方
            </RunButton>
            {isEdited && (
              <ActionButton type="text" onClick={() => product.keepInput({ marketing_image: undefined })}>
                放弃修改
              </ActionButton>
            )}
            {problem && !isEmpty && <span className="t1-problem">{problem}</span>}
          </div>
        ))}
      </div>
      <OutcomeLine outcome={state.outcomes[PLACE]} />
    </Card>
  );
}

/**
 * One row of the form: a label and the fields that belong to it.
 */
function Line({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="t1-line">
      <span>{label}</span>
      {children}
    </div>
  );
}
