/*
 * Builds the fold that settles where a product's first image plan begins: a radio group of starts
 * and, for the start from an existing plan, a searchable picker. The choice lives in the intake's
 * state as `imageStart` and `origin`; both controls write it through `intake.enter`, and the fold
 * is drawn from that state. The picker gets its plans by asking for the listing jobs and
 * flattening them to one entry for each plan. Sorting and searching work on the plans already
 * read.
 */
import { Radio, Select } from 'antd';
import { useState } from 'react';
import type { ListedImagePlan } from '../../../contract/images/saved-plans.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import type { ImagePlanStart } from '../../../contract/products/plan-start.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice } from '../../kit/page/index.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { EntriesProps } from './entries.tsx';
import type { Fold } from './folds.tsx';

/**
 * These are the radio's options and also the source of the fold's note, so a changed label shows
 * in both places.
 */
const STARTS: { value: ImagePlanStart; label: string }[] = [
  { value: 'system_default', label: '使用系统默认规划' },
  { value: 'blank', label: '空白开始' },
  { value: 'from_existing', label: '从已有图片规划创建' },
];

const ORDERS = [
  { value: 'updated', label: '最近更新' },
  { value: 'created', label: '最近创建' },
] as const;
/**
 * Comes out as 'updated' | 'created'. A further entry widens it, and `inOrder` treats whatever
 * isn't 'created' as 'updated'.
 */
type Order = (typeof ORDERS)[number]['value'];

/** Where the product's first image plan begins. Most sellers leave it as it is. */
export function imageStartFold({ intake, state, isLocked }: EntriesProps): Fold {
  // Each change of the start sets `origin` to null, so a plan picked earlier can't linger behind a
  // start that has no use for it.
  const { imageStart, origin } = state;
  return {
    title: '图片规划',
    note: STARTS.find(({ value }) => value === imageStart)?.label,
    isOpen: imageStart === 'from_existing',
    content: (
      <>
        <Radio.Group
          aria-label="图片规划从哪里开始"
          options={STARTS}
          value={imageStart}
          disabled={isLocked}
          onChange={({ target }) => intake.enter({ imageStart: target.value, origin: null })}
        />
        {imageStart === 'from_existing' && (
          <PlanPicker origin={origin} choose={origin => intake.enter({ origin })} disabled={isLocked} />
        )}
      </>
    ),
  };
}

interface PickerProps {
  origin: ListedImagePlan | null;
  choose(plan: ListedImagePlan): void;
  disabled: boolean;
}

function PlanPicker({ origin, choose, disabled }: PickerProps) {
  const [order, setOrder] = useState<Order>('updated');
  const { content, failure, reading, read } = useAnswer('image plans', readImagePlans);
  // Until the answer comes there is no content, and the list is empty rather than missing.
  const plans = inOrder(content ?? [], order);
  return (
    <>
      <div className="intake-link">
        <Select
          className="intake-wide"
          aria-label="选择已有图片规划"
          placeholder="选择已有图片规划"
          notFoundContent={content ? '没有找到，换个词试试' : '正在读取…'}
          showSearch={{
            // `words` is lower-cased already, so only the typed text is adapted: " AB" finds a
            // product id "ab-1". The match may lie in the names or in the id.
            filterOption: (text, option) => Boolean(option?.words.includes(text.trim().toLowerCase())),
          }}
          loading={reading}
          disabled={disabled}
          value={origin?.image_plan_id}
          options={plans.map(plan => ({
            value: plan.image_plan_id,
            label: `${plan.product_name || '未命名商品'} · ${plan.plan_name || '未命名规划'}`,
            words: [plan.product_name, plan.plan_name, plan.product_id].join(' ').toLowerCase(),
          }))}
          onChange={id => {
            // The select hands over only an id, but the intake keeps the whole plan, so it is
            // looked up again.
            const plan = plans.find(({ image_plan_id }) => image_plan_id === id);
            if (plan) choose(plan);
          }}
        />
        <Select
          aria-label="排序"
          options={[...ORDERS]}
          value={order}
          disabled={disabled}
          onChange={setOrder}
        />
      </div>
      {failure && (
        <FailedNotice title="没能读到图片规划" reason={failure} retry={read} reading={reading} inForm />
      )}
    </>
  );
}

async function readImagePlans(): Promise<ListedImagePlan[]> {
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  return jobs.flatMap(imagePlansOf);
}

function imagePlansOf({ id, code, form, preparation }: JobView): ListedImagePlan[] {
  // With `||` an empty name counts as missing: the form's title comes next, then the code. A name
  // on the plan itself goes before all three.
  const product_name = preparation?.name || form?.title || code;
  // A job without a preparation or without plans gives an empty list, which `flatMap` drops.
  return (preparation?.image_plans ?? []).map(plan => ({
    ...plan,
    product_id: plan.product_id || id,
    product_name: plan.product_name || product_name,
  }));
}

/** Newest first. */
function inOrder(plans: ListedImagePlan[], order: Order): ListedImagePlan[] {
  // A plan that was never updated is placed by its creation. One without any time gets '' and ends
  // up last.
  const time = ({ created_at = '', updated_at }: ListedImagePlan) =>
    order === 'created' ? created_at : (updated_at ?? created_at);
  // `toSorted` leaves the answer's own array untouched. The times are compared as text, with b
  // before a, so the greater text comes first.
  return plans.toSorted((a, b) => time(b).localeCompare(time(a)));
}
