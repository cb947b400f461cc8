/*
 * Lets the seller choose the kinds of detail images in the plan editor, and lists them for reading
 * once the plan is adopted. The editor brings the product, its state and whether the plan can be
 * changed. The card lays the unsaved wish over the one derived from the plan. Edits are handed to
 * keep together with the saved wish, and SaveRow gets the save action and the problem to show.
 * After an edit, the new wish comes back through the editor's state.
 */
import { Checkbox, Radio } from 'antd';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { same } from '../../../kit/merge-changes.ts';
import { Card } from '../../../kit/page/index.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import type { Editor } from '../editor.ts';
import { SaveRow } from '../save-row.tsx';
import { shownPlan } from '../shown-plan.ts';
import { keep } from '../unsaved.ts';
import {
  areDetailsOutdated,
  type DetailWish,
  detailKinds,
  inOrder,
  otherDetails,
  savedWish,
} from './detail-images.ts';

const TITLE = '类型化详情图计划（D1-D8）';

/** Which detail images the plan has. Each kind has its own task and takes its text from what is confirmed. */
export function DetailImages({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  // In a simulation, the hint about AI backgrounds leaves out the words on paying.
  const isSimulated = useSimulation();
  const { product, state, editable } = editor;
  const saved = savedWish(plan);
  const wish = state.unsaved.detail_images ?? saved;
  const { types, scene } = wish;
  const isEdited = !same(wish, saved);
  // Counts the plan's detail images that have no type. If 5 are planned and 2 of them have one,
  // the note warns that 3 will be replaced.
  const replaced = otherDetails(plan);
  const isOutdated = areDetailsOutdated(plan);
  // Losing images matters more than outdated texts, so only the first note shows when both apply.
  // It is false when there is nothing to say.
  const note =
    replaced > 0
      ? `保存后，方案现有的 ${replaced} 张详情图会换成这里选的图片。`
      : isOutdated && '商品资料有改动，保存后更新图上的文字。';

  // The part is merged into the full wish first, because types and scene are kept as one input.
  const change = (part: Partial<DetailWish>) => keep(product, 'detail_images', { ...wish, ...part }, saved);
  const save = () =>
    product.act(
      'sop.preparation_plan_copy_set',
      { detail_plan: { version: 1, requested_types: types, visual: { D3: { mode: scene } } } },
      {
        place: 'detail_images',
        saves: ['detail_images'],
        // Tells from a job whether its plan already holds this wish, by reading it the way the
        // card does. Without a plan, savedWish gets an empty object and gives no types, which
        // can't match a wish that has some.
        isStored: job => same(savedWish(shownPlan(job).plan ?? {}), wish),
      },
    );

  return (
    <Card
      title={TITLE}
      note={
        <>
          {types.length} 种
          {(isEdited || types.length > 0) && (
            <StatusTag status={isEdited ? '未保存' : isOutdated ? '待更新' : '已保存'} />
          )}
        </>
      }
    >
      <p className="hint">选择买家在详情页看到的图片。图上的文字只来自已确认的资料。</p>
      <ul className="detail-kinds">
        {detailKinds(plan).map(({ type, title, text, missing }) => {
          // Removing a kind keeps the order of the rest, and adding one goes through inOrder. The
          // order of clicks therefore can't make a wish differ from the saved one.
          const isChosen = types.includes(type);
          return (
            <li key={type}>
              <Checkbox
                disabled={!editable}
                checked={isChosen}
                onChange={() =>
                  change({
                    types: isChosen ? types.filter(other => other !== type) : inOrder([...types, type]),
                  })
                }
              >
                <b>{title}</b> <small>{type}</small>
                <span className="detail-text" data-missing={missing !== undefined && isChosen}>
                  {missing ?? text}
                </span>
              </Checkbox>
              {type === 'D3' && isChosen && (
                <Radio.Group
                  aria-label="D3场景底图模式"
                  disabled={!editable}
                  value={scene}
                  onChange={({ target }) => change({ scene: target.value })}
                  options={[
                    { value: 'local', label: '本机绘制背景' },
                    { value: 'ai_background', label: 'AI仅制作无字背景' },
                  ]}
                />
              )}
            </li>
          );
        })}
      </ul>
      {types.includes('D3') && scene === 'ai_background' && (
        <p className="hint">
          使用场景图的背景由AI画{isSimulated ? '' : '，做图时至少付费 1 次'}
          。商品照片要是透明底，或轮廓清楚的白底。
        </p>
      )}
      {note && <p className="hint">{note}</p>}
      <SaveRow
        editor={editor}
        inputs={['detail_images']}
        label="保存类型化详情计划"
        problem={types.length > 0 ? '' : '请至少选择一种详情图'}
        isEdited={isEdited}
        save={save}
      />
    </Card>
  );
}

/** The detail images of an adopted plan. */
export function AdoptedDetails({ plan }: { plan: ProductPlan }) {
  // Types come from the seller's choice or, where none was made, from the items in the plan.
  const { types } = savedWish(plan);
  // Without any kind, the card is left out.
  if (types.length === 0) return null;
  return (
    <Card title={TITLE} note={`${types.length} 种`}>
      <ul className="detail-kinds">
        {detailKinds(plan)
          .filter(({ type }) => types.includes(type))
          .map(({ type, title, text, missing }) => (
            <li key={type}>
              <b>{title}</b> <small>{type}</small>
              <span className="detail-text">{missing ?? text}</span>
            </li>
          ))}
      </ul>
    </Card>
  );
}
