/*
 * Shows the notes about the source of the products, and two selects that open a plan or start one
 * from a template. The parts share no props: each reads what it needs from the open plan's state
 * and calls the plan's own methods. Both selects go through Choice, which closes them while the
 * plan is at work and words their empty lists.
 */
import { InfoCircleOutlined } from '@ant-design/icons';
import { type ComponentProps, useId } from 'react';
import { MARKETING_KIND_NAMES } from '../../contract/marketing.ts';
import { OpeningSelect } from '../kit/opening-select.tsx';
import { SampleNote } from '../kit/page/index.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { NewPlanButton } from './new-plan-button.tsx';
import { hasEdits } from './open-plan.ts';
import { useOpenPlan, useOpenPlanPart } from './open-plan-context.ts';

/** Where the products come from, and which plan is open. */
export function TopRow() {
  return (
    <>
      <div className="marketing-notes">
        <SourceNote />
        <SampleNote>店铺是示例，活动不会真的报名。</SampleNote>
      </div>
      <div className="marketing-top">
        <PlanSelect />
        <TemplateSelect />
      </div>
    </>
  );
}

function SourceNote() {
  // The paragraph is there from the start and stays empty until the capabilities are known, so no
  // wrong promise about the executor is shown in the meantime.
  const capabilities = useOpenPlanPart(state => state.capabilities);
  const source = '商品来源：本软件发布成功记录与飞书任务表；';
  return (
    <p className="hint">
      {capabilities && (
        <>
          <InfoCircleOutlined aria-hidden /> {source}
          {capabilities.executor_enabled
            ? '交给AI智能助手后，会到店铺后台报名。'
            : '当前版本未启用浏览器执行器。'}
        </>
      )}
    </p>
  );
}

function PlanSelect() {
  const plan = useOpenPlan();
  const id = useOpenPlanPart(state => state.plan?.id);
  // Decides only the wording of the tag. The tag itself needs an ID, so a plan without one has no
  // saved mark.
  const isEdited = useOpenPlanPart(hasEdits);
  const plans = useOpenPlanPart(state => state.plans);
  const edited = useOpenPlanPart(state => state.form);
  const titleId = useId();
  return (
    <section className="panel page-bar controls" aria-labelledby={titleId}>
      <h2 id={titleId}>营销方案</h2>
      <Choice
        aria-label="营销方案"
        placeholder="选择一个方案"
        notFoundContent="还没有营销方案"
        // Its number would say nothing until the list is there.
        value={plans && id}
        options={plans?.map(plan => {
          // The open plan takes its kind and name from the form, so its label follows the typing
          // before anything is saved. The others, and the open one while its form is null, use the
          // list.
          const { kind, name } = (plan.id === id && edited) || plan;
          return { value: plan.id, label: `${MARKETING_KIND_NAMES[kind]} · ${name || '未命名'}` };
        })}
        choose={plan.open}
      />
      {id && (
        <span className="marketing-saved">
          <StatusTag status={isEdited ? '未保存' : '已保存到本机'} />
        </span>
      )}
      <div className="controls-end">
        <NewPlanButton />
      </div>
    </section>
  );
}

/**
 * The value stays null, so the select never shows a template as chosen. Picking one works like a
 * command that opens it as a plan.
 */
function TemplateSelect() {
  const plan = useOpenPlan();
  const templates = useOpenPlanPart(state => state.templates);
  const titleId = useId();
  return (
    <section className="panel page-bar controls" aria-labelledby={titleId}>
      <h2 id={titleId}>模板</h2>
      <Choice
        aria-label="模板"
        placeholder="从模板新建方案"
        notFoundContent="还没有模板"
        value={null}
        options={templates?.map(({ id, name }) => ({ value: id, label: name }))}
        choose={plan.openTemplate}
      />
      <p className="hint">模板保留通用设置及一致的优惠；重新选品、填写日期和库存后派发。</p>
    </section>
  );
}

/**
 * An empty dropdown has three meanings: without options the list hasn't been read, with some
 * options the search matches none of them, and with an empty list there is nothing yet. Only the
 * last uses the caller's text. `isBusy` is left out of the props because it is set here, from the
 * plan's work.
 */
function Choice({ notFoundContent, ...select }: Omit<ComponentProps<typeof OpeningSelect>, 'isBusy'>) {
  const { options } = select;
  const isBusy = useOpenPlanPart(state => state.work !== '');
  return (
    <OpeningSelect
      {...select}
      isBusy={isBusy}
      notFoundContent={
        !options ? '还没有读到' : options.length > 0 ? '没有找到，换个词试试' : notFoundContent
      }
    />
  );
}
