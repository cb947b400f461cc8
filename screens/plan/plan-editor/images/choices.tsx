import { Select } from 'antd';
import type { ImageFact } from '../../../../contract/images/planned-image.ts';
import { factPartOptions, isOutdated, parseFactChoice, type T1Photo } from './marketing-form.ts';

interface FactProps {
  label: string;
  placeholder: string;
  facts: ImageFact[];
  disabled: boolean;
  /** A fact choice. */
  value: string;
  change(choice: string): void;
}

/** A text that is a part of a confirmed fact. */
export function FactSelect({ label, placeholder, facts, disabled, value, change }: FactProps) {
  const options = factPartOptions(facts);
  const isOld = isOutdated(value, facts);
  // Otherwise the field would show how the choice is written.
  if (value && !options.some(option => option.value === value)) {
    const text = parseFactChoice(value)?.text ?? '';
    options.unshift({ value, label: isOld ? `${text}（已失效）` : text, key: value });
  }
  return (
    <Select
      className="t1-fact"
      aria-label={label}
      placeholder={placeholder}
      status={isOld ? 'warning' : undefined}
      showSearch={{ optionFilterProp: 'label' }}
      notFoundContent="没有找到，换个词试试"
      disabled={disabled}
      options={options}
      value={value || undefined}
      onChange={change}
    />
  );
}

interface PhotoProps {
  label: string;
  photos: T1Photo[];
  /** Small ones, by the photo's id. A photo without one is shown by its name. */
  pictures: ReadonlyMap<string, string>;
  disabled: boolean;
  /** The photo's id. */
  value: string;
  change(id: string): void;
}

export function PhotoSelect({ label, photos, pictures, disabled, value, change }: PhotoProps) {
  const isGone = value !== '' && !photos.some(({ id }) => id === value);
  return (
    <Select
      className="t1-photo"
      aria-label={label}
      placeholder="选择照片"
      status={isGone ? 'warning' : undefined}
      disabled={disabled}
      popupMatchSelectWidth={280}
      // In the smallest window, there is room for this above or below the field.
      listHeight={300}
      options={photos.map(({ id, name }) => ({
        value: id,
        title: name,
        label: <Photo name={name} picture={pictures.get(id)} />,
      }))}
      value={value || undefined}
      labelRender={isGone ? () => '照片已删除' : undefined}
      onChange={change}
    />
  );
}

function Photo({ name, picture }: { name: string; picture?: string }) {
  return (
    <span className="t1-photo-option">
      <span className="t1-picture">{picture && <img src={picture} alt="" />}</span>
      {name}
    </span>
  );
}
