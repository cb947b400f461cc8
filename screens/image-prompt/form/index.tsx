/*
 * Lays out the brief as numbered, foldable sections, each with a summary computed from the current
 * values. A planned product and a draft without one share most sections, but a draft types its
 * name and SKUs into its own form, which has a separate change function. The kind of brief decides
 * which product texts and which SKU section appear.
 */
import type { ReactNode } from 'react';
import { asksFor, type LocalForm } from '../../../contract/images/image-prompt-form.ts';
import { LONGEST_BRIEF_NAME } from '../../../contract/limits.ts';
import { type BriefFields, BriefText, FieldRow, LongText } from './fields.tsx';
import { Section } from './section.tsx';
import { Sizes } from './sizes.tsx';
import { Style } from './style.tsx';
import {
  productSummary,
  type Summary,
  sizesSummary,
  skuSummary,
  styleSummary,
  textsSummary,
} from './summaries.ts';
import { type AskedText, textsOf } from './texts.ts';

interface Props extends BriefFields {
  /** Only of a draft without a product: what stands in the product's place. */
  local?: { values: LocalForm; change(part: Partial<LocalForm>): void };
  /** The photos, with the button that adds some. */
  materials: ReactNode;
}

/**
 * The name also serves as the React key, so no two sections may share one.
 */
type SectionParts = [name: string, summary: Summary, content: ReactNode];

/** What was planned stays on the images, whatever the seller types here. */
const OF_PRODUCT = '这里只能补充；方案里已有的文字到“商品方案”修改';
/**
 * This list and the next one feed both the fields and the summary of their section, so a field
 * added here appears in both.
 */
const NOTES = ['photo_notes', 'spec_notes', 'reference_notes'] as const;
const LIMITS = ['restrictions', 'special', 'save_location', 'file_naming', 'delivery_time'] as const;
/**
 * There are at most six sections, and another one would need another numeral. The numbers follow
 * the position: sizes are the fourth section with the SKU section and the third without it.
 */
const NUMERALS = ['一', '二', '三', '四', '五', '六'];

/** Everything that the seller can say to whoever draws the images. Most of it may be left open. */
export function ImageBriefForm({ local, materials, ...fields }: Props) {
  const { mode, values } = fields;
  // The key is needed because several of these texts are placed in arrays.
  const text = (field: AskedText) => <BriefText key={field} {...fields} field={field} />;
  // Used only for a planned product, and not when the brief is for main images alone. A draft has
  // its SKUs among the product fields instead.
  const skus: SectionParts = ['SKU资料', skuSummary(values), [text('specifications'), text('contents')]];
  const sections: SectionParts[] = [
    [
      '商品资料',
      productSummary(values, local?.values),
      <>
        {local ? <LocalFields {...fields} local={local} /> : mode !== 'sku' && text('name')}
        {mode !== 'sku' && [text('audience'), text('usage'), text('problem')]}
        {local ? text('benefits') : <BriefText {...fields} field="benefits" example={OF_PRODUCT} />}
        {text('appearance')}
      </>,
    ],
    ...(local || mode === 'main' ? [] : [skus]),
    [
      '素材说明',
      textsSummary(values, NOTES),
      <>
        {NOTES.map(text)}
        <FieldRow label="照片与资料">
          <div className="image-brief-materials">{materials}</div>
        </FieldRow>
      </>,
    ],
    ['平台与尺寸', sizesSummary(values), <Sizes key="sizes" {...fields} />],
    ['风格与陈列', styleSummary(values), <Style key="style" {...fields} />],
    ['限制与交付', textsSummary(values, LIMITS), LIMITS.map(text)],
  ];
  // A draft never has the SKU section, so the two that start open are the product and its
  // materials.
  return sections.map(([name, summary, content], index) => (
    <Section
      key={name}
      title={`${NUMERALS[index]}、${name}`}
      summary={summary}
      // Without a planned product, nothing is filled in yet.
      isFirst={Boolean(local) && index < 2}
    >
      {content}
    </Section>
  ));
}

/**
 * Values and changes here belong to the draft's own form, not to the settings that the other
 * fields write. The SKU field appears only when the kind of brief asks for SKU images.
 */
function LocalFields({ mode, locked, local }: BriefFields & { local: NonNullable<Props['local']> }) {
  const { values, change } = local;
  return (
    <>
      <LongText
        {...textsOf('name', mode)}
        maxLength={LONGEST_BRIEF_NAME}
        value={values.name}
        disabled={locked}
        send={name => change({ name })}
      />
      {asksFor('sku', mode) && (
        <LongText
          label="SKU"
          example="每行一个SKU：规格｜实际供货内容或数量，例如：蓝色 640ml｜饭盒1个"
          rows={2}
          value={values.sku_text}
          disabled={locked}
          send={sku_text => change({ sku_text })}
        />
      )}
    </>
  );
}
