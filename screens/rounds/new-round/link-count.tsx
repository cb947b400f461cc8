import { InputNumber } from 'antd';
import { useState } from 'react';
import type { ChoiceProps } from './round-choice.ts';

export function LinkCount({ choice, state: { linkCount, running } }: ChoiceProps) {
  // Otherwise a number would appear in an emptied field, and the next key would make another one of it.
  const [isEmpty, setEmpty] = useState(false);
  return (
    <section>
      <h3>
        <label htmlFor="round-links">Link 数量</label>
      </h3>
      <div className="controls">
        {/* Without limits of its own: it would only keep them when it loses the focus, after the seller has read the cost. */}
        <InputNumber
          id="round-links"
          value={isEmpty ? null : linkCount}
          precision={0}
          disabled={running !== null}
          onChange={count => {
            setEmpty(count === null);
            choice.setLinkCount(count);
          }}
          // Whoever clicks into it and types "3" wants three links, not the 13 that "1" and "3" make.
          onFocus={({ target }) => target.select()}
          onBlur={() => setEmpty(false)}
        />
        个，标题和主图各不相同，各店共用
      </div>
    </section>
  );
}
