import { Alert } from 'antd';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { toListing } from '../../../kit/navigate.ts';
import { shortTime } from '../../../kit/short-time.ts';
import { planCompletion } from '../../completion.ts';
import { textDifferences } from '../../plan-editor/changes-since-adoption.ts';
import type { Editor } from '../../plan-editor/editor.ts';

/** The version of the plan that listings are made of, and whether the product still matches it. */
export function AdoptedVersion({ editor: { job, facts, navigate } }: { editor: Editor }) {
  const { operation_plan: plan, listing_handoff: handoff } = job.preparation;
  const { adopted_version: version } = plan ?? {};
  // When only the images were adopted, the next step adopts the rest.
  if (!version || version.freeze_mode === 'image_only') return null;
  const isChanged = facts.isAdopted && textDifferences(job, job.form).length > 0;
  // With its stores, it needs no hand-off: it goes on to its publish tasks by itself. What the seller settles in the plan's
  // sections is said there.
  if (version.product_plan_only && handoff && !handoff.ready && planCompletion(job).canCreateTask)
    return (
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title="已采用的方案不能直接上架"
        description={isChanged ? '标题或SKU改过，请重新采用' : handoff.reason && sellerText(handoff.reason)}
        action={
          // The page of the listing can take them back.
          isChanged && (
            <ActionButton size="small" onClick={() => void navigate('builder', toListing(job))}>
              查看改动
            </ActionButton>
          )
        }
      />
    );
  return (
    <p className="hint">
      {shortTime(version.adopted_at)} 采用了第 {version.revision} 版方案。
    </p>
  );
}
