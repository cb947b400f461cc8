import { type ComponentProps, useState } from 'react';
import { RunButton } from '../../kit/actions/index.ts';

interface Props extends ComponentProps<typeof RunButton> {
  /** Something is being deleted. */
  busy: boolean;
}

export function DeleteButton({ busy, run, ...button }: Props) {
  // Disabled by its own work, it would lose the focus before the seller is asked.
  const [isOwn, setOwn] = useState(false);
  return (
    <RunButton
      type="text"
      size="small"
      icon={null}
      disabled={busy && !isOwn}
      disabledReason="正在删除，请稍候"
      run={async () => {
        setOwn(true);
        await run();
        setOwn(false);
      }}
      {...button}
    />
  );
}

/** It stands back until the seller turns to it. */
export function QuietDeleteButton(button: Props) {
  return <DeleteButton className="quiet-delete" uiRole="delete" {...button} />;
}
