import { categoryNames } from '../../../../contract/drafts.ts';
import type { BlockingItem } from '../../../../contract/plan-readiness.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { shortTime } from '../../../kit/short-time.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { OutcomeLine } from '../../outcome-line.tsx';
import { QualificationRow } from '../../sections/check/qualification-row.tsx';
import { checkPlan, PLACES, verifyStore } from '../actions.ts';
import type { Editor } from '../editor.ts';
import type { PlanFacts } from '../plan-facts.ts';
import { CHECK, nextSteps, takeWay } from '../steps.ts';
import { wayOut } from '../ways-out.ts';

type Section = BlockingItem['section'];

const SECTIONS: [Section, string][] = [
  ['store', '目标店铺'],
  ['category', '类目规则'],
  ['attributes', '商品属性'],
  ['sku', 'SKU规格'],
  ['images', '图片规划'],
  ['title', '最终标题'],
];
const OTHERS: Partial<Record<Section, string>> = {
  execution_policy: '发布设置',
  facts: '商品资料',
  copy: '商品文案',
};

/** Whether the plan can be carried out, with the way to settle what stands in its way. */
export function ReadinessCard({ editor }: { editor: Editor }) {
  const { product, job, state, facts } = editor;
  const { preview, isAdopted, blocking } = facts;
  if (isAdopted) return null;
  const of = (section: Section) => blocking.filter(item => item.section === section);
  const others = Object.entries(OTHERS) as [Section, string][];
  const isMain = nextSteps(editor).main.label === CHECK;
  return (
    <Card
      title="采用前决策与 Readiness"
      note={<Verdict facts={facts} />}
      actions={
        !isMain && (
          <RunButton
            uiRole="functional"
            disabled={!editor.editable || facts.isPolicyChanged}
            disabledReason={facts.isPolicyChanged ? '先保存“图片与发布”的设置' : undefined}
            run={() => checkPlan(product)}
          >
            {CHECK}
          </RunButton>
        )
      }
    >
      <Summary editor={editor} />
      <ul className="plan-check">
        {SECTIONS.map(([section, name]) => (
          <SectionRow key={section} {...{ name, editor }} items={of(section)} />
        ))}
        <StoreRow editor={editor} />
        <QualificationRow product={product} job={job} editable={editor.editable} />
        {others.map(
          ([section, name]) =>
            of(section).length > 0 && <SectionRow key={section} {...{ name, editor }} items={of(section)} />,
        )}
      </ul>
      <OutcomeLine outcome={state.outcomes[PLACES.rules]} />
      <OutcomeLine outcome={state.outcomes[PLACES.store]} />
      {preview && preview.warnings.length > 0 && (
        <p className="hint">非阻断提醒：{preview.warnings.join('；')}</p>
      )}
    </Card>
  );
}

function Verdict({ facts: { record, preview, blocking } }: { facts: PlanFacts }) {
  const checked_at = record.readiness_preview?.checked_at;
  if (!checked_at) return <StatusTag kind="neutral">还没有检查</StatusTag>;
  if (!preview) return <StatusTag kind="warning">检查已过期</StatusTag>;
  return (
    <>
      {blocking.length > 0 ? (
        <StatusTag kind="warning">{blocking.length} 项待处理</StatusTag>
      ) : (
        <StatusTag kind="success">可以采用</StatusTag>
      )}
      {shortTime(checked_at)}检查
    </>
  );
}

function Summary({ editor: { job, facts } }: { editor: Editor }) {
  const { form } = job;
  const category = categoryNames(form).filter(Boolean).join(' / ') || '未选择';
  return (
    <p className="hint">
      目标类目：{category}；商品属性：{form.attributes?.length ?? 0} 项；SKU：{form.skus?.length ?? 0}{' '}
      条；图片规划：
      {facts.plan?.images?.length ?? 0} 张
    </p>
  );
}

interface RowProps {
  name: string;
  items: BlockingItem[];
  editor: Editor;
}

function SectionRow({ name, items, editor }: RowProps) {
  const [item] = items;
  if (!item)
    return (
      <li>
        <span>{name}</span>
        {editor.facts.preview ? <StatusTag status="通过" /> : <StatusTag kind="neutral">待检查</StatusTag>}
      </li>
    );
  const way = wayOut(item, editor.job);
  return (
    <li>
      <span>{name}</span>
      <StatusTag kind="warning">待处理</StatusTag>
      <div className="plan-editor-reasons">
        {items.map(({ code, field, reason, user_action }) => (
          <p key={`${code} ${field}`}>
            {reason}
            <small>{user_action}</small>
          </p>
        ))}
      </div>
      <RowButton disabled={editor.state.work !== null} onClick={() => void takeWay(editor, way)}>
        {way.label}
      </RowButton>
    </li>
  );
}

/** The listing can only be made once the store's own page was seen. An adoption doesn't need that. */
function StoreRow({ editor }: { editor: Editor }) {
  const { product, job, editable } = editor;
  const { options, issues = [] } = job.preparation;
  const isOpen = issues.some(({ field }) => field === 'options');
  const { form } = job;
  const isKnown = form.store_id && categoryNames(form).every(Boolean) && form.spec1;
  return (
    <li>
      <span>店铺核实</span>
      <StatusTag status={isOpen ? '待核实' : '已核实'} kind={isOpen ? 'warning' : 'success'} />
      <span>{isOpen && (options?.error || '到店铺后台核对类目、规格和资质，上架前必须完成')}</span>
      <RowButton
        disabled={!editable || !isKnown}
        disabledReason={isKnown ? undefined : '先选择店铺、三级类目和规格类型'}
        onClick={() => void verifyStore(product)}
      >
        {isOpen ? '核实店铺' : '重新核实'}
      </RowButton>
    </li>
  );
}
