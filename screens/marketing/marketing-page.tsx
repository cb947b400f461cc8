import type { LeaveGuardSlot } from '../kit/navigate.ts';

export function MarketingPage({ leaveGuard }: { leaveGuard: LeaveGuardSlot }) {
  void [leaveGuard];
  return <div className="page" />;
}
