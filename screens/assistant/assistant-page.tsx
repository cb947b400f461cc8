import type { LeaveGuardSlot, Navigate } from '../kit/navigate.ts';

export function AssistantPage({ navigate, leaveGuard }: { navigate: Navigate; leaveGuard: LeaveGuardSlot }) {
  void [navigate, leaveGuard];
  return <div className="page" />;
}
