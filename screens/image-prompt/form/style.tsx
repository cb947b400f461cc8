/*
 * Collects the look of the images: style, colours, arrangement and the words written on them. Some
 * answers open a further field, such as the price text after a yes to showing prices. That is
 * decided from the values at each render, so no separate state says what is open. A brief for all
 * kinds of images gets its own controls for SKU colours and arrangement, where the others have
 * plain text fields.
 */
import { Checkbox } from 'antd';
import type { ReactNode } from 'react';
import {
  asksFor,
  BRIEF_OPTIONS,
  type BriefOption,
  OWN_WORDS,
  SAME_AS_MAIN,
  STYLE_LEFT_OPEN,
} from '../../../contract/images/image-prompt-form.ts';
import { type BriefFields, BriefText, Choices, FieldRow, OneOf, OneOfOrOwn, ShortText } from './fields.tsx';

/**
 * The first entry is also the default of a new brief.
 */
const STYLES = [STYLE_LEFT_OPEN, '简洁清晰', '场景展示', '质感特写'];
/**
 * Only a label on the radio button. What gets stored is the colour text itself.
 */
const OTHER_COLORS = '另外搭配';
/**
 * These words are stored as they stand and compared literally here and in the summaries, so
 * changing one means changing those comparisons too.
 */
const NO_OR_YES = ['否', '是'] as const;

/** How the images look, and what is written on them. */
export function Style(fields: BriefFields) {
  // A follow-up field that disappears keeps its value, because the answer that hides it changes
  // only its own field. It shows the old text when it comes back.
  const { mode, values, change, locked } = fields;
  const isAll = mode === 'all';
  return (
    <>
      <OneOfOrOwn {...fields} field="style" options={STYLES} own={OWN_WORDS} />
      {asksFor('main', mode) && <BriefText {...fields} field="color" />}
      {asksFor('detail', mode) && <BriefText {...fields} field="detail_color" />}
      {mode === 'sku' && <BriefText {...fields} field="sku_color" />}
      {isAll && <SkuColors {...fields} />}
      <BriefText {...fields} field="brand_colors" />
      <FieldRow label="展示内容">
        <Choices {...fields} field="display_types" />
      </FieldRow>
      <FieldRow label="错落陈列方式">
        <Choices {...fields} field="stagger" />
        {values.stagger.includes(OWN_WORDS) && <ShortText {...fields} field="stagger_custom" />}
      </FieldRow>
      <FieldRow label="展示角度">
        <Choices {...fields} field="angles" />
        {values.angles.includes(OWN_WORDS) && <ShortText {...fields} field="angles_custom" />}
      </FieldRow>
      <FieldRow label={isAll ? '件数与角度' : '件数、角度与位置'}>
        <ShortText {...fields} field="display_count" />
        <ShortText {...fields} field="display_angles" />
        {!isAll && <ShortText {...fields} field="arrangement" />}
      </FieldRow>
      {isAll && <Arrangement {...fields} />}
      <OptionRow {...fields} field="show_name" label="是否写产品名称" options={NO_OR_YES} />
      <OptionRow {...fields} field="show_price" label="是否展示价格" options={NO_OR_YES} />
      {values.show_price === '是' && <BriefText {...fields} field="price_details" />}
      <OptionRow {...fields} field="quantity_mode" label="数量说明" />
      {values.quantity_mode === '指定文字' && <BriefText {...fields} field="quantity_text" />}
      <FieldRow label="整套统一">
        <Checkbox
          checked={values.common_color}
          disabled={locked}
          onChange={({ target }) => change({ common_color: target.checked })}
        >
          用同一组颜色
        </Checkbox>
        <Checkbox
          checked={values.common_layout}
          disabled={locked}
          onChange={({ target }) => change({ common_layout: target.checked })}
        >
          标题位置、字体和留白一致
        </Checkbox>
      </FieldRow>
    </>
  );
}

function SkuColors(fields: BriefFields) {
  const { values, change, locked } = fields;
  // Choosing other colours stores an empty text, which differs from the fixed phrase and so opens
  // the text field. Going back to the main image's colours overwrites whatever was typed there.
  const isSame = values.sku_color === SAME_AS_MAIN;
  return (
    <FieldRow label="SKU图配色">
      <OneOf
        label="SKU图配色方式"
        options={[SAME_AS_MAIN, OTHER_COLORS]}
        value={isSame ? SAME_AS_MAIN : OTHER_COLORS}
        disabled={locked}
        choose={option => change({ sku_color: option === SAME_AS_MAIN ? SAME_AS_MAIN : '' })}
      />
      {!isSame && <ShortText {...fields} field="sku_color" />}
    </FieldRow>
  );
}

/** Main and detail images can show the product in different places. */
function Arrangement(fields: BriefFields) {
  // The same arrangement needs one text and different ones need two. With any other answer, no
  // text field is shown.
  const { arrangement_mode } = fields.values;
  return (
    <OptionRow {...fields} field="arrangement_mode" label="主图与详情图陈列">
      {arrangement_mode === '相同' && <ShortText {...fields} field="arrangement" />}
      {arrangement_mode === '不同' && (
        <>
          <ShortText {...fields} field="main_arrangement" />
          <ShortText {...fields} field="detail_arrangement" />
        </>
      )}
    </OptionRow>
  );
}

interface OptionProps extends BriefFields {
  field: BriefOption;
  label: string;
  /**
   * Left out when the contract's own list for the field is to be used.
   */
  options?: readonly string[];
  children?: ReactNode;
}

/**
 * The default for the options reads the field, so the field must stay before it in this pattern.
 * The children follow the radio buttons in the same row.
 */
function OptionRow({ field, label, options = BRIEF_OPTIONS[field], children, ...fields }: OptionProps) {
  const { values, change, locked } = fields;
  return (
    <FieldRow label={label}>
      <OneOf
        label={label}
        options={options}
        value={values[field]}
        disabled={locked}
        choose={option => change({ [field]: option })}
      />
      {children}
    </FieldRow>
  );
}
