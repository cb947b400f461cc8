import type { Navigate } from '../kit/navigate.ts';
import { Card } from '../kit/page/index.ts';
import { useAssistantPart } from './assistant-context.ts';

export function Conversation({ navigate }: { navigate: Navigate }) {
  void navigate;
  const title = useAssistantPart(({ session }) => session?.title);
  return <Card className="conversation" title={title || 'AI助手'} />;
}
