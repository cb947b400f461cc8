/*
 * Shows platform and file format for every brief, and then a row of counts and pixel sizes for
 * each kind of image that the mode asks for. The slice height doubles as the switch for cutting
 * the long detail image: zero means uncut, and anything above it shows the height field.
 */
import { Checkbox, Select } from 'antd';
import { asksFor, IMAGE_FILE_FORMATS } from '../../../contract/images/image-prompt-form.ts';
import { DETAIL } from '../../../contract/images/sizes.ts';
import { type BriefFields, BriefText, FieldRow, NumberField, OneOfOrOwn } from './fields.tsx';

/**
 * The default platform of a new brief is in this list, so the text field for another one stays
 * closed at first.
 */
const PLATFORMS = ['拼多多', '淘宝／天猫', '抖音', '京东'];

/** Where the images are used, how many there are, and how large. */
export function Sizes(fields: BriefFields) {
  // Ticking the box for slices writes the standard detail height, and unticking it writes 0. A
  // slice height typed before is therefore replaced by the standard one when the box is ticked
  // again.
  const { mode, values, change, locked } = fields;
  return (
    <>
      <OneOfOrOwn {...fields} field="platform" options={PLATFORMS} own="其他" />
      <FieldRow label="图片格式">
        <Select
          className="image-brief-list"
          aria-label="图片格式"
          options={IMAGE_FILE_FORMATS.map(format => ({ value: format, label: format, title: format }))}
          value={values.format}
          disabled={locked}
          onChange={format => change({ format })}
        />
      </FieldRow>
      {asksFor('main', mode) && (
        <FieldRow label="主图尺寸与张数">
          <NumberField {...fields} field="main_count" label="主图张数" /> 张，宽
          <NumberField {...fields} field="width" label="主图宽度" /> 高
          <NumberField {...fields} field="height" label="主图高度" /> 像素
        </FieldRow>
      )}
      {asksFor('sku', mode) && (
        <>
          <FieldRow label="SKU图尺寸与张数">
            每个SKU <NumberField {...fields} field="sku_count" label="SKU图张数" /> 张，宽
            <NumberField {...fields} field="sku_width" label="SKU图宽度" /> 高
            <NumberField {...fields} field="sku_height" label="SKU图高度" /> 像素
          </FieldRow>
          <BriefText {...fields} field="sku_targets" />
        </>
      )}
      {asksFor('detail', mode) && (
        <FieldRow label="详情图尺寸与套数">
          <NumberField {...fields} field="sets" label="详情图套数" /> 套，宽
          <NumberField {...fields} field="detail_width" label="详情图宽度" /> 总高
          <NumberField {...fields} field="detail_height" label="详情图高度" /> 像素
          <Checkbox
            checked={values.slice_height > 0}
            disabled={locked}
            onChange={({ target }) => change({ slice_height: target.checked ? DETAIL.height : 0 })}
          >
            切成多张
          </Checkbox>
          {values.slice_height > 0 && (
            <>
              每张高 <NumberField {...fields} field="slice_height" label="切片高度" />
            </>
          )}
        </FieldRow>
      )}
    </>
  );
}
