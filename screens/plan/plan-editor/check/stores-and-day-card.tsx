/*
 * Lets the seller choose the target stores and the publishing day of a plan, and tells what
 * follows its adoption. Both choices are read from the form of the job and written back with
 * editForm, so the card keeps no copy of them. The hint depends on the policy: automatic tasks
 * allow one store, otherwise several can be chosen, and the button beside it opens the part where
 * that is changed.
 */
import { targetStores } from '../../../../contract/drafts.ts';
import { SETUP_REQUIRED_PHRASE } from '../../../../contract/phrases.ts';
import { inStores } from '../../../builder/store-prices-and-stocks.ts';
import { StoresField } from '../../../builder/stores-field.tsx';
import { DateField } from '../../../kit/date-field.tsx';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { SetupRequiredAlert } from '../../../kit/setup-required-alert.tsx';
import { useStores } from '../../store-names.ts';
import type { Editor } from '../editor.ts';
import { FIELDS } from '../where-to-settle.ts';

/** The stores and the day for which the plan is made, and how it gets there. */
export function StoresAndDayCard({ editor }: { editor: Editor }) {
  const { product, job, facts, editable, open, navigate } = editor;
  const { form } = job;
  // Null stands for a list that isn't there, which differs from an empty one. StoresField gets it
  // along with the failure, while a failure equal to the setup phrase also brings the alert below
  // the fields.
  const { stores = null, failure, reading, read } = useStores();
  return (
    <Card title="上架店铺">
      <div className="controls">
        <label htmlFor={FIELDS.stores}>目标店铺</label>
        <StoresField
          stores={stores}
          storesFailure={failure ?? ''}
          readingStores={reading}
          readStores={read}
          editable={editable}
          chosen={targetStores(form)}
          choose={ids => product.editForm(inStores(ids))}
        />
        <label htmlFor={FIELDS.date}>发布日期</label>
        <DateField
          id={FIELDS.date}
          label="发布日期"
          placeholder="如：2027-01-05"
          disabled={!editable}
          value={form.publish_date ?? ''}
          change={publish_date => product.editForm({ publish_date })}
        />
      </div>
      {failure === SETUP_REQUIRED_PHRASE && <SetupRequiredAlert navigate={navigate} />}
      <p className="hint">
        {facts.policy.auto_task_generation
          ? '采用后自动建好任务，只能选 1 家店铺。'
          : '采用后到商品填写页核对并发布，可以选多家店铺，也可以到那里再选。'}
        <RowButton onClick={() => open('publishing')}>更改上架方式</RowButton>
      </p>
    </Card>
  );
}
