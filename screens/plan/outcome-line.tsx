import { Alert } from 'antd';
import type { Outcome } from './open-product/index.ts';

/** How an action has ended, beside its button. */
export function OutcomeLine({ outcome }: { outcome?: Outcome }) {
  return outcome ? <Alert className="alert-line" showIcon type={outcome.kind} title={outcome.text} /> : null;
}
