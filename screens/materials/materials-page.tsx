import type { Navigate } from '../kit/navigate.ts';

export function MaterialsPage({ navigate }: { navigate: Navigate }) {
  void [navigate];
  return <div className="page" />;
}
