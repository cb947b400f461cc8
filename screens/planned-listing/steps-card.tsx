import { Card } from '../kit/page/index.ts';
import type { ListingStep } from './steps-before-publishing.ts';

const STATES: Record<ListingStep['state'], string> = {
  done: '已完成',
  open: '待处理',
  next: '待准备',
  working: '进行中',
  later: '未开始',
  warned: '有预警',
};

/** How far the listing is on its way to its publication. What needs the seller stands in the bar above. */
export function StepsCard({ steps }: { steps: ListingStep[] }) {
  const done = steps.filter(({ state }) => state === 'done' || state === 'warned').length;
  return (
    <Card title="发布前的准备" note={`${done}/${steps.length}`} className="listing-steps">
      <ol>
        {steps.map(({ key, name, state, text, need }) => (
          <li key={key} data-state={state} title={need ?? text}>
            <strong>{name}</strong>
            <span className="visually-hidden">{STATES[state]}</span>
            <span>{text}</span>
          </li>
        ))}
      </ol>
    </Card>
  );
}
