/*
 * Lets the seller choose the one store and the publishing day for which a plan is adopted. The
 * list of stores is requested in the background under a time limit, while the choice and the day
 * live in the form of the job and change through editForm. If the job can create a task, the card
 * also offers a plan step as the way to list in several stores.
 */
import { Select } from 'antd';
import { targetStores } from '../../../../contract/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../../../contract/phrases.ts';
import { storeEnabled, storeLabel } from '../../../../contract/stores.ts';
import { inStores } from '../../../builder/store-offers.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { DateField } from '../../../kit/date-field.tsx';
import { Card, FailedNotice } from '../../../kit/page/index.ts';
import { SetupRequiredAlert } from '../../../kit/setup-required-alert.tsx';
import { READ_LIMIT } from '../../../kit/time-limit.ts';
import { useAnswer } from '../../../kit/use-answer.ts';
import { planCompletion } from '../../completion.ts';
import { untilLeft } from '../../open-product/until-left.ts';
import { planStep } from '../../plan-steps.ts';
import type { Editor } from '../editor.ts';
import { DATE_FIELD } from '../steps.ts';
import { STORE_FIELD } from '../ways-out.ts';

/** The store and the day for which the plan is adopted, and what the SKUs' texts are called there. */
export function TargetCard({ editor }: { editor: Editor }) {
  const { product, job, state, editable, navigate } = editor;
  const { form } = job;
  // A failure ends in one of two notices: the setup phrase brings the setup alert, and any other
  // text is shown as the reason, with read as the retry.
  const {
    content: stores,
    failure,
    reading,
    read,
  } = useAnswer('stores', () => invokeInBackground('stores.list', {}, READ_LIMIT));
  // The field holds a single store, so it has a value only when exactly one is chosen. With 3 in
  // the form it stays empty and asks to keep 1, and picking a store then sends a list with that id
  // alone.
  const chosen = targetStores(form);
  const { canCreateTask } = planCompletion(job);
  // Worked out from the job and the unsaved input together. It gives the button both its label and
  // what it runs, so the two can't disagree.
  const listing = planStep(job, state.unsaved);
  return (
    <Card title="上架店铺">
      <div className="plan-editor-target">
        <div>
          <label htmlFor={STORE_FIELD}>目标店铺</label>
          <Select
            id={STORE_FIELD}
            placeholder={chosen.length > 1 ? `已选 ${chosen.length} 家，请只留 1 家` : '选择要上架的店铺'}
            notFoundContent={stores ? '没有找到这家店铺' : '正在读取店铺列表…'}
            loading={reading}
            disabled={!editable}
            showSearch={{ optionFilterProp: 'label' }}
            options={stores?.map(store => ({
              value: store.record_id,
              label: storeLabel(store),
              disabled: !storeEnabled(store),
            }))}
            value={chosen.length === 1 ? chosen[0] : undefined}
            onChange={id => product.editForm(inStores([id]))}
          />
        </div>
        <div>
          <label htmlFor={DATE_FIELD}>发布日期</label>
          <DateField
            id={DATE_FIELD}
            label="发布日期"
            placeholder="如：2027-01-05"
            disabled={!editable}
            value={form.publish_date ?? ''}
            change={publish_date => product.editForm({ publish_date })}
          />
        </div>
      </div>
      {failure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
      {failure && failure !== SETUP_REQUIRED_PHRASE && (
        <FailedNotice inForm title="店铺列表没有读取成功" reason={failure} reading={reading} retry={read} />
      )}
      {canCreateTask && (
        <div className="controls">
          <span className="hint">在这里采用时上架到 1 家店铺。要同时上架到多家店铺，请在上架页选择：</span>
          <RunButton
            size="small"
            disabled={!editable}
            run={() => untilLeft(product, () => listing.take(product, navigate))}
          >
            {listing.label}
          </RunButton>
        </div>
      )}
    </Card>
  );
}
