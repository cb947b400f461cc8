import { Select } from 'antd';
import { ActionButton } from './actions/index.ts';
import './styles/store-select.css';

interface Props {
  id?: string;
  label: string;
  placeholder: string;
  disabled?: boolean;
  options: StoreOption[];
  /** What 全选 chooses. Usually every store that isn't disabled. */
  all?: string[];
  value: string[];
  change(storeIds: string[]): void;
}

export interface StoreOption {
  value: string;
  label: string;
  disabled?: boolean;
}

/** The stores in which something is published. */
export function StoreSelect({ label, options, all, value, change, ...field }: Props) {
  const open = all ?? options.filter(({ disabled }) => !disabled).map(({ value }) => value);
  return (
    <Select
      {...field}
      className="store-select"
      aria-label={label}
      mode="multiple"
      maxTagCount="responsive"
      maxTagPlaceholder={hidden => `+${hidden.length}`}
      notFoundContent="没有可选的店铺"
      showSearch={{ optionFilterProp: 'label' }}
      options={options}
      value={value}
      onChange={change}
      // Otherwise Tab would first choose or drop the store that is marked in the open list.
      onInputKeyDown={event => event.key === 'Tab' && event.stopPropagation()}
      popupRender={options => (
        <>
          {options}
          <ActionButton
            type="text"
            block
            // The field keeps the focus, so that Escape still closes the list.
            onMouseDown={event => event.preventDefault()}
            onClick={() => change(open)}
          >
            全选
          </ActionButton>
        </>
      )}
    />
  );
}
