import { Alert } from 'antd';

/** Why a step has failed, where the seller has begun it. */
export function Failure({ text }: { text: string }) {
  if (!text) return null;
  return <Alert type="error" showIcon title={text} />;
}
