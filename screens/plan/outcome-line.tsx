import { Alert } from 'antd';
import type { ReactNode } from 'react';
import type { Outcome } from './open-product/index.ts';

interface Props {
  outcome?: Outcome | null;
  /** Stands below its text. */
  children?: ReactNode;
}

/** How an action has ended, beside its button. */
export function OutcomeLine({ outcome, children }: Props) {
  if (!outcome) return null;
  const { kind, text } = outcome;
  return <Alert className="alert-line" showIcon type={kind} title={text} description={children} />;
}
