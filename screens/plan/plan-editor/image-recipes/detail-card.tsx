/*
 * Lets the seller choose the kinds of detail images for a plan that is still open, and lists the
 * chosen kinds once it is adopted. The shown wish is the unsaved one if there is any, else the one
 * read from the plan. Each change goes to the product as unsaved input, comes back through
 * useProduct, and reaches the plan only through the save action. The outcome of that action is
 * filed under PLACE, where the line at the foot of the card looks for it.
 */
import { Checkbox, Radio } from 'antd';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { same } from '../../../kit/record-parts.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { whyClosed } from '../shown-plan.ts';
import { SAVE_FIELDS } from '../unsaved-part.ts';
import {
  areDetailsOutdated,
  type DetailWish,
  detailKinds,
  inOrder,
  otherDetails,
  savedWish,
} from './detail-images.ts';

const TITLE = '类型化详情图计划（D1-D8）';
/**
 * Saving, telling and the outcome line must use the same key, or the seller wouldn't see how the
 * save went.
 */
const PLACE = 'editor.detail_images';

/** Which detail images the plan has. Each kind has its own task and takes its text from what is confirmed. */
export function DetailImages({ product, plan }: { product: OpenProduct; plan: ProductPlan }) {
  const state = useProduct(product);
  const saved = savedWish(plan);
  // The unsaved wish replaces the saved one as a whole; the two aren't merged field by field.
  const wish = state.unsaved.detail_images ?? saved;
  const { types, scene } = wish;
  const isEdited = !same(wish, saved);
  // A text that says why nothing can be changed. When it is empty, the card is open; otherwise it
  // also serves as the reason on the save button.
  const closed = whyClosed(state);
  const replaced = otherDetails(plan);
  const isOutdated = areDetailsOutdated(plan);
  // The warning that images will be replaced goes before the one about outdated texts. When
  // neither applies, this is false and no hint is drawn.
  const note =
    replaced > 0
      ? `保存后，方案现有的 ${replaced} 张详情图会换成这里选的图片。`
      : isOutdated && '商品资料有改动，保存后更新图上的文字。';

  function change(part: Partial<DetailWish>): void {
    // Types and scene are kept together, so changing one must carry the other along.
    const next = { ...wish, ...part };
    product.tell(PLACE, null);
    // A wish that is back at the saved one is kept as undefined. Ticking a kind and unticking it
    // again therefore leaves nothing unsaved.
    product.keepInput({ detail_images: same(next, saved) ? undefined : next });
  }

  // Sends the full list of kinds, not just the changes. The scene goes along under D3 even when D3
  // isn't chosen. The name in saves is the key under which the input was kept.
  const save = () =>
    product.act(
      'sop.preparation_plan_copy_set',
      { detail_plan: { version: 1, requested_types: types, visual: { D3: { mode: scene } } } },
      { place: PLACE, saves: ['detail_images'] },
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
          // Decides both the tick and what a click does: a chosen kind is filtered out, another is
          // added and the list put in order.
          const isChosen = types.includes(type);
          return (
            <li key={type}>
              <Checkbox
                disabled={Boolean(closed)}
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
                  disabled={Boolean(closed)}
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
      {note && <p className="hint">{note}</p>}
      <div id={SAVE_FIELDS.details} tabIndex={-1} className="controls">
        <RunButton
          uiRole="functional"
          disabled={Boolean(closed) || types.length === 0}
          disabledReason={closed || '请至少选择一种详情图'}
          run={save}
        >
          保存类型化详情计划
        </RunButton>
        {isEdited && (
          <ActionButton type="text" onClick={() => product.keepInput({ detail_images: undefined })}>
            放弃修改
          </ActionButton>
        )}
      </div>
      <OutcomeLine outcome={state.outcomes[PLACE]} />
    </Card>
  );
}

/** The detail images of an adopted plan. */
export function AdoptedDetails({ plan }: { plan: ProductPlan }) {
  const { types } = savedWish(plan);
  // An adopted plan without detail images shows no card at all, rather than an empty one.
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
