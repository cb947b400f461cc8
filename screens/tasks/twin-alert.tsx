import { Alert } from 'antd';
import type { Question } from '../kit/actions/index.ts';

/** Says in a dialog that a store would have two listings with the same title. */
export function TwinAlert({ question }: { question: Question | undefined }) {
  if (!question) return null;
  const lines = `${question.content}多余的任务，请标记为已取消。`.split('\n');
  return (
    <Alert
      type="warning"
      showIcon
      title={question.title}
      description={lines.map(line => <div key={line}>{line}</div>)}
    />
  );
}
