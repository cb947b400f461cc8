/*
 * Shows the choices that hold for the whole offer and hands each one to the open offer. The
 * preview supplies the current values, and useChoice pairs each with a setter that calls
 * offer.change with only the fields concerned. The brand and qualification boxes appear only when
 * brandOf or qualificationOf finds something in the source. Pack sizes are typed as free text,
 * appear only while the bundle box is ticked, and go through typedSizes before offer.send gets
 * them.
 */
import { Checkbox, Input, Select } from 'antd';
import { memo, useId } from 'react';
import { typedNumber } from '../../../contract/money.ts';
import { brandOf, qualificationOf } from '../../../contract/sourcing/brand-and-certificate.ts';
import type { ImageMode, SourcingPreview } from '../../../contract/sourcing/preview.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import { IMAGE_MODES } from '../image-modes.ts';
import type { OpenOffer } from '../open-offer.ts';
import { useChoice } from './use-choice.ts';

interface Props {
  offer: OpenOffer;
  preview: Pick<
    SourcingPreview,
    | 'source'
    | 'image_mode'
    | 'image_mode_inherited'
    | 'brand_adopted'
    | 'qualification_adopted'
    | 'bundle'
    | 'bundle_quantities'
  >;
  editable: boolean;
}

/** What becomes of the pictures. */
const USES: Record<ImageMode | 'open', string> = {
  open: '真实产品图会放进商品，仅作参考的不会。',
  product: '图片会放进商品。',
  reference: '图片不放进商品，商品照片要自己添加。',
};

/** What the seller decides for the whole offer. */
export const Decisions = memo(function Decisions({ offer, preview, editable }: Props) {
  const { source, image_mode, image_mode_inherited } = preview;
  const caption = useId();
  const brand = brandOf(source);
  const qualification = qualificationOf(source);
  // Picking a mode also clears image_mode_inherited in the same change, so the choice counts as
  // the seller's own and no longer as taken over from the collection settings.
  const [mode, chooseMode] = useChoice(image_mode, image_mode =>
    offer.change({ image_mode, image_mode_inherited: false }),
  );
  const [hasBrand, adoptBrand] = useChoice(preview.brand_adopted, brand_adopted =>
    offer.change({ brand_adopted }),
  );
  const [hasQualification, adoptQualification] = useChoice(
    preview.qualification_adopted,
    qualification_adopted => offer.change({ qualification_adopted }),
  );
  const [isBundle, chooseBundle] = useChoice(preview.bundle, bundle => offer.change({ bundle }));
  // While the mode on screen differs from the one in the preview, the hint must not say that it is
  // inherited, even if the preview still has that flag set.
  const isInherited = image_mode_inherited && mode === image_mode;

  return (
    <section className="offer-decisions" aria-labelledby={caption}>
      <h3 id={caption}>确认项</h3>
      <div className="offer-decision">
        <span aria-hidden="true">图片用途</span>
        <Select
          aria-label="图片用途"
          placeholder="请选择"
          data-marked={!mode || undefined}
          value={mode ?? undefined}
          options={IMAGE_MODES}
          disabled={!editable}
          onChange={mode => void chooseMode(mode)}
        />
        <small>
          {USES[mode ?? 'open']}
          {isInherited ? '沿用采集设置。' : '生成方案时会记住，以后采集的也照此处理。'}
        </small>
      </div>
      {brand && (
        <Checkbox
          checked={hasBrand}
          disabled={!editable}
          onChange={({ target }) => void adoptBrand(target.checked)}
        >
          品牌已核实，采用：{brand.value}
        </Checkbox>
      )}
      {qualification && (
        <Checkbox
          checked={hasQualification}
          disabled={!editable}
          onChange={({ target }) => void adoptQualification(target.checked)}
        >
          资质已核实，采用：{qualification.value}
        </Checkbox>
      )}
      <div className="offer-decision">
        <Checkbox
          checked={isBundle}
          disabled={!editable}
          onChange={({ target }) => void chooseBundle(target.checked)}
        >
          生成组合装
        </Checkbox>
        {isBundle && <PackSizes offer={offer} sizes={preview.bundle_quantities} editable={editable} />}
      </div>
    </section>
  );
});

function PackSizes({ offer, sizes, editable }: { offer: OpenOffer; sizes: number[]; editable: boolean }) {
  const typed = useTypedText({
    value: sizes.join(','),
    // typedSizes runs first and throws on a wrong text, so offer.send is not reached and the offer
    // keeps its sizes.
    send: text => offer.send({ bundle_quantities: typedSizes(text) }),
    // A column of sizes is as good as a list.
    sentence: true,
  });
  return <Input aria-label="组合装件数" title="每种组合装的件数" disabled={!editable} {...typed} />;
}

/** Pack sizes as sellers type them: "1,3," or "1，3、5 件". */
export function typedSizes(text: string): number[] {
  // "1，3、5 件" splits into 1, 3, 5 and a lone 件, which the filter drops along with the empty piece
  // that a trailing comma leaves. In "5件" the unit stays attached and is left to typedNumber.
  const sizes = text.split(/[,，、;；\s]+/).filter(size => size !== '' && size !== '件');
  if (sizes.length === 0) throw new Error('请填写组合装件数，例如 1,3,5');
  const numbers = sizes.map(size => {
    const number = Number(typedNumber(size, 'pieces'));
    // Number(null) is 0, so a piece that typedNumber can't read, such as 三, is refused by the same
    // test as a typed zero. The message quotes the piece as it was typed.
    if (!Number.isSafeInteger(number) || number === 0)
      throw new Error(`组合装件数“${size}”有误，请填写整数，例如 1,3,5`);
    return number;
  });
  // A Set keeps the order of first appearance: "3,1,3" gives 3 and 1.
  return [...new Set(numbers)];
}
