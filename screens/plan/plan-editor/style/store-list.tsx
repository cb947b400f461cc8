import { Radio } from 'antd';
import { StatusTag } from '../../../kit/tones.tsx';
import { type StoreStyle, styleText } from './styles.ts';

interface Props {
  styles: StoreStyle[];
  /** The store whose style is open below. */
  chosen: string;
  choose(store: string): void;
  nameOf(store: string): string;
}

/** All stores of the listing, so that the seller sees where they disagree. */
export function StoreList({ styles, chosen, choose, nameOf }: Props) {
  return (
    <Radio.Group
      className="style-stores"
      aria-label="视觉风格店铺"
      value={chosen}
      onChange={({ target }) => choose(target.value)}
    >
      {styles.map(({ store, saved, isEdited }) => (
        <Radio key={store} value={store}>
          <b>{nameOf(store)}</b>
          <span>{saved ? styleText(saved.visual) : '还没有保存风格'}</span>
          {saved && <small>版本 {saved.revision}</small>}
          {(saved || isEdited) && <StatusTag status={isEdited ? '未保存' : '已保存'} />}
        </Radio>
      ))}
    </Radio.Group>
  );
}
