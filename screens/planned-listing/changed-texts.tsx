/*
 * Shows where the draft has drifted from the adopted plan and offers the ways out of it. Both
 * components work from one list of differences: a table sets the two sides next to each other, and
 * the buttons either lead to 'plan-check' to adopt again or hand the plan's texts to `apply`.
 * Nothing is stored here.
 */
import type { ChangeForm } from '../builder/draft-editor/index.ts';
import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card } from '../kit/page/index.ts';
import { imageOrder } from '../plan/image-source.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { type Difference, TITLE, withAdoptedTexts } from '../plan/plan-editor/changes-since-adoption.ts';
import { hasOwnImages } from './images-step.ts';

interface Props {
  differences: Difference[];
  job: PlannedJob;
}

interface WaysProps extends Props {
  /**
   * Locks only the button that changes the draft. Adopting again stays possible when this is
   * false.
   */
  editable: boolean;
  apply: ChangeForm;
  navigate: Navigate;
}

/** The adopted plan says one thing and the draft another. The seller decides which of them counts. */
export function WaysOfChange({ differences, job, editable, apply, navigate }: WaysProps) {
  // An undefined side stands for a SKU that just one of the two has, and the table words it so. A
  // single such row removes the button: with one changed title and one added SKU, adopting again
  // is the only way offered.
  const canTakeBack = differences.every(({ adopted, draft }) => adopted !== undefined && draft !== undefined);
  return (
    <>
      <ActionButton size="small" icon={null} uiRole="functional" onClick={() => void navigate('plan-check')}>
        重新采用方案
      </ActionButton>
      {canTakeBack && (
        <ActionButton size="small" disabled={!editable} onClick={() => apply(withAdoptedTexts(job))}>
          改回方案内容
        </ActionButton>
      )}
    </>
  );
}

/** Both sides of what differs. */
export function ChangedTexts({ differences, job }: Props) {
  const order = imageOrder(job);
  // The title is no SKU, so a list with nothing but the title's row leaves out the remark about
  // images.
  const isAboutSkus = differences.some(({ name }) => name !== TITLE);
  return (
    <Card title="现在的商品和方案不一致" note={`${differences.length} 处`}>
      {isAboutSkus && order && !hasOwnImages(job) && (
        <p className="listing-remade">
          图片是按原来的SKU安排的。重新采用后，有变化的图片要更新，其余沿用
          {order.state === 'completed' && '，或者改用已经做好的图片'}。
        </p>
      )}
      <table className="plain-table">
        <thead>
          <tr>
            <th>项目</th>
            <th>已采用的方案</th>
            <th>现在的商品</th>
          </tr>
        </thead>
        <tbody>
          {differences.map(({ name, adopted, draft }) => (
            <tr key={name}>
              <td>{name}</td>
              <td>{adopted ?? '没有这个SKU'}</td>
              <td>{draft ?? '已移除'}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </Card>
  );
}
