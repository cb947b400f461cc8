import { useState } from 'react';
import { ActionButton, type ActionButtonProps } from './button.tsx';

interface Props extends Omit<ActionButtonProps, 'onClick' | 'loading'> {
  /** Never throws: the page shows how it ended. */
  run(): Promise<unknown>;
}

/** Is busy only while its own action runs. During others it is disabled, and doesn't look as if it had been pressed. */
export function RunButton({ run, ...button }: Props) {
  const [running, setRunning] = useState(false);
  return (
    <ActionButton
      {...button}
      loading={running}
      onClick={() => {
        setRunning(true);
        void run().finally(() => setRunning(false));
      }}
    />
  );
}
