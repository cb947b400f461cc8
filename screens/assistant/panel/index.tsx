import type { Navigate } from '../../kit/navigate.ts';

/** What the assistant remembers, the current product, and what it writes now. */
export function AssistantHistoryPanel({ navigate }: { navigate: Navigate }) {
  void navigate;
  return <aside />;
}
