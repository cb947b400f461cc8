/*
 * Renders the product's name as a controlled input over the intake's state, with a hint as long as
 * the name is the one taken from the selected product.
 */
import { Input } from 'antd';
import { useId } from 'react';
import type { EntriesProps } from './entries.tsx';

export function NameField({ intake, state, isLocked }: EntriesProps) {
  const { name, nameFrom } = state;
  // A generated id ties the label to its input without clashing with other fields on the page.
  const id = useId();
  return (
    <div className="intake-field">
      <div className="intake-name">
        <label htmlFor={id}>商品名称</label>
        {nameFrom === 'selected' && (
          <small className="intake-open">带入了已选商品的名称，新商品请修改。</small>
        )}
      </div>
      <Input
        id={id}
        placeholder="已选商品自动带入，也可填写新商品"
        value={name}
        disabled={isLocked}
        onChange={({ target }) => intake.enter({ name: target.value })}
      />
    </div>
  );
}
