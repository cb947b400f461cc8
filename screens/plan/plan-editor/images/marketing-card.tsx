/*
 * Lets the seller fill in the T1 recipe of a plan's marketing image, or shows the texts of a saved
 * one. MarketingImage looks for a slot first and then for enough material, and RecipeForm appears
 * only when both are there. Apart from the chosen slot, the form holds no state itself: it shows
 * the unsaved form from the editor's state, else the saved recipe, else a suggestion made from the
 * photos. Each change hands a whole new form to keep. In each render recipeOf turns the form into
 * a recipe or a problem, and saving sends that result for one slot.
 */
import { Checkbox, Select } from 'antd';
import { type ReactNode, useState } from 'react';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import { Card, EmptyState } from '../../../kit/page/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { useProductPhotos } from '../../photos/small-pictures.tsx';
import type { Editor } from '../editor.ts';
import { SaveRow } from '../save-row.tsx';
import { shownPlan } from '../shown-plan.ts';
import { keep } from '../unsaved.ts';
import { FactSelect, PhotoSelect } from './choices.tsx';
import {
  EMPTY_FORM,
  marketingSlots,
  materialsOf,
  newForm,
  parseFactChoice,
  recipeOf,
  savedForm,
  type T1Form,
  type T1FormCard,
  type T1Materials,
  type T1Text,
  TEXT_NAMES,
  withPhoto,
} from './marketing-form.ts';

const TITLE = '营销主图';

interface Props {
  editor: Editor;
  plan: ProductPlan;
}

/** The main image that sells the product: its photo, three others and six short texts. */
export function MarketingImage({ editor, plan }: Props) {
  const slots = marketingSlots(plan);
  if (slots.length === 0) return null;
  const { preparation, form } = editor.job;
  const materials = materialsOf(preparation.facts, preparation.attachments, form.skus);
  const missing = missingMaterials(materials);
  // The hooks are in RecipeForm and not here, because a hook below these early returns would run
  // in some renders and not in others.
  if (missing.length === 0) return <RecipeForm editor={editor} plan={plan} materials={materials} />;
  return (
    <Card title={TITLE} note="T1">
      <EmptyState
        title="资料还不够制作营销主图"
        text={`还缺：${missing.join('、')}。`}
        actions={<ActionButton onClick={() => void editor.navigate('plan-basic')}>去补资料</ActionButton>}
      />
    </Card>
  );
}

/** What stands on the marketing image of an adopted plan. */
export function AdoptedMarketing({ plan }: { plan: ProductPlan }) {
  const { title, subtitle, cards, footer } = savedForm(plan);
  const texts = [title, subtitle, ...cards.map(({ fact }) => fact), footer];
  // An empty choice isn't valid JSON, so it parses to undefined and adds no line. A plan without a
  // T1 recipe therefore ends with no lines and shows no card.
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
  // Below zero when photos are short: two photos give -2, and the text asks for 2 more.
  const others = photos.length - 4;
  return [
    photos.some(({ isPrimary }) => isPrimary) ? '' : '一张主照片',
    others < 0 ? `${-others} 张商品照片` : '',
    facts.length > 0 ? '' : '已确认的商品事实',
  ].filter(Boolean);
}

function RecipeForm({ editor, plan, materials }: Props & { materials: T1Materials }) {
  const { product, job, state, editable } = editor;
  const slots = marketingSlots(plan);
  const [chosen, choose] = useState<string>();
  const isSimulated = useSimulation();
  // The chosen id counts only while the plan still has that slot. Otherwise the first slot takes
  // its place.
  const slot = (slots.find(({ id }) => id === chosen) ?? slots[0])?.id;
  const shown = useProductPhotos(product, job) ?? [];
  const pictures = new Map(shown.map(({ asset_id, data_url }) => [asset_id, data_url]));
  const saved = savedForm(plan);
  const isNew = same(saved, EMPTY_FORM);
  const edited = state.unsaved.marketing_image;
  // An unsaved form goes before everything else. The suggestion of newForm isn't kept as a change
  // by itself, so a new form stays unedited until the seller touches it.
  const form = edited ?? (isNew ? newForm(materials) : saved);
  const isEdited = edited !== undefined;
  // Worked out for a saved form too, so a recipe whose fact or photo has since gone shows a
  // problem without any edit.
  const result = recipeOf(form, materials);
  const problem = 'problem' in result ? result.problem : '';
  const { primary, cards } = form;
  // A new form has no texts yet and so has a problem from the start. The tag and the problem text
  // wait until the seller has changed something.
  const isUntouched = isNew && !isEdited;
  const scenes = cards.filter(({ generation }) => generation).length;

  const change = (part: Partial<T1Form>) => keep(product, 'marketing_image', { ...form, ...part }, saved);
  // Fits texts and the scene box only. Photos go through withPhoto, which also has to change the
  // card that loses its photo.
  const changeCard = (index: number, part: Partial<T1FormCard>) =>
    change({ cards: cards.map((card, place) => (place === index ? { ...card, ...part } : card)) });

  const save = () =>
    product.act(
      'sop.preparation_plan_copy_set',
      { image_recipes: [{ id: slot, image_type: 'marketing_hero', recipe: result }] },
      {
        place: 'marketing_image',
        saves: ['marketing_image'],
        // The save is recognised by content: the recipe in the job's plan, read back as a form,
        // must equal the form that was sent. This needs savedForm to undo exactly what recipeOf
        // does.
        isStored: job => same(savedForm(shownPlan(job).plan ?? {}), form),
      },
    );

  // Called as a function, not used as a component: a component defined in here would be a new type
  // in each render, and React would mount its select anew.
  const text = (field: T1Text) => (
    <Line label={TEXT_NAMES[field]}>
      <FactSelect
        label={`T1${field}事实`}
        placeholder={`选择${TEXT_NAMES[field]}事实`}
        facts={materials.facts}
        disabled={!editable}
        value={form[field]}
        change={choice => change({ [field]: choice })}
      />
    </Line>
  );
  // The main photo isn't offered to the cards, but photos of other cards are. Choosing one of
  // those makes the two cards swap.
  const others = materials.photos.filter(({ id }) => id !== primary);
  const photos = { pictures, disabled: !editable };

  return (
    <Card
      title={TITLE}
      note={
        <>
          T1
          {!isUntouched && <StatusTag status={isEdited ? '未保存' : problem ? '待更新' : '已保存'} />}
        </>
      }
    >
      <p className="hint">按图片从上到下的顺序选择文字和照片。勾选“AI场景”的卡片不放照片，改放AI画的场景。</p>
      <div className="t1-form">
        {text('title')}
        {text('subtitle')}
        <Line label="主照片">
          <PhotoSelect
            {...photos}
            label="T1真实主商品图"
            photos={materials.photos.filter(({ isPrimary }) => isPrimary)}
            value={primary}
            change={id => change(withPhoto(form, 'primary', id))}
          />
        </Line>
        {cards.map(({ fact, asset, generation }, index) => {
          const name = `T1卡片${index + 1}`;
          // The index can serve as key because cards are never added, removed or moved.
          return (
            <Line key={index} label={`卡片${index + 1}`}>
              <FactSelect
                label={`${name}事实`}
                placeholder="选择卡片文字"
                facts={materials.facts}
                disabled={!editable}
                value={fact}
                change={choice => changeCard(index, { fact: choice })}
              />
              <PhotoSelect
                {...photos}
                label={`${name}素材`}
                photos={others}
                value={asset}
                change={id => change(withPhoto(form, index, id))}
              />
              <Checkbox
                aria-label={`${name}AI场景`}
                disabled={!editable}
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
      {scenes > 0 && (
        <p className="hint">
          {scenes} 张卡片由AI画场景{isSimulated ? '' : '，做图时每张至少付费 1 次'}。
        </p>
      )}
      <SaveRow
        editor={editor}
        inputs={['marketing_image']}
        label="保存 T1 卡片配方"
        problem={problem}
        isEdited={isEdited}
        save={save}
      >
        <label htmlFor="t1-slot">目标槽位</label>
        <Select
          id="t1-slot"
          disabled={!editable || slots.length === 1}
          options={slots.map(({ id, order }) => ({ value: id, label: `主图 ${order}` }))}
          value={slot}
          onChange={choose}
        />
        {problem && !isUntouched && <span className="t1-problem">{problem}</span>}
      </SaveRow>
    </Card>
  );
}

function Line({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="t1-line">
      <span>{label}</span>
      {children}
    </div>
  );
}
