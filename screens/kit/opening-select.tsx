import { Select, type SelectProps } from 'antd';
import { useFocusReturn } from './actions/index.ts';

interface Props extends Omit<SelectProps<string | null>, 'disabled' | 'onChange'> {
  isBusy: boolean;
  choose(id: string): Promise<void>;
}

/** Chooses what the page opens. It keeps the focus, although it is disabled while the page is busy. */
export function OpeningSelect({ isBusy, choose, ...select }: Props) {
  const focused = useFocusReturn(isBusy);
  return (
    <Select
      {...select}
      disabled={isBusy}
      showSearch={{ optionFilterProp: 'label' }}
      onChange={id => {
        const control = document.activeElement as HTMLElement;
        focused.current = () => control;
        if (id) void choose(id);
      }}
    />
  );
}
