import { ActionButton } from '../../kit/actions/index.ts';
import { Card } from '../../kit/page/index.ts';

/** Stands in for the view of one round. */
export function MultiLinkRoundsView(round: { planId: string; parentRecordId: string; onClose(): void }) {
  return (
    <Card title={round.planId}>
      <ActionButton onClick={round.onClose}>返回</ActionButton>
    </Card>
  );
}
