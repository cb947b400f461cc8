import { useState } from 'react';
import { ActionButton } from '../../../kit/actions/index.ts';

/** Whether a card shows more than its title. It opens when something is missing in it, and never closes by itself. */
export function useFold(lacksSomething: boolean) {
  const [isOpen, open] = useState(lacksSomething);
  if (lacksSomething && !isOpen) open(true);
  const button = !lacksSomething && (
    <ActionButton type="text" size="small" icon={null} aria-expanded={isOpen} onClick={() => open(!isOpen)}>
      {isOpen ? '收起' : '展开'}
    </ActionButton>
  );
  return { isOpen, open: () => open(true), button };
}
