import type { ComponentProps } from 'react';
import { categoryNames, targetStores } from '../../../../contract/drafts.ts';
import type { BlockingItem } from '../../../../contract/plan-readiness.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { shortTime } from '../../../kit/short-time.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { useStoreNames } from '../../store-names.ts';
import { automaticSteps, CHECK, checkPlan } from '../automatic-steps.ts';
import type { Editor } from '../editor.ts';
import type { PlanFacts } from '../shown-plan.ts';
import { BlockingRow, QualificationRow, StoreRow } from './rows-to-settle.tsx';

type Section = BlockingItem['section'];

/** What is checked before an adoption, and what the product says there now. */
const SECTIONS: [Section, string, (editor: Editor, storeName: (id: string) => string) => string][] = [
  ['store', '目标店铺', ({ job }, storeName) => targetStores(job.form).map(storeName).join('、')],
  ['category', '类目规则', rulesText],
  ['attributes', '商品属性', ({ job }) => `${job.form.attributes?.length ?? 0} 项`],
  ['sku', 'SKU规格', ({ job }) => `${job.form.skus?.length ?? 0} 条`],
  ['images', '图片规划', ({ facts }) => `${facts.plan?.images?.length ?? 0} 张`],
  ['title', '最终标题', ({ facts }) => facts.plan?.title ?? ''],
];
/** These are only listed when something is wrong. */
const OTHERS: [Section, string][] = [
  ['execution_policy', '上架与图片'],
  ['facts', '商品资料'],
  ['copy', '商品文案'],
];

/** Whether the plan can be carried out, with the way to settle what stands in its way. */
export function ReadinessCard({ editor }: { editor: Editor }) {
  const { product, job, facts, editable } = editor;
  const { preview, blocking, isPolicyChanged } = facts;
  const of = (section: Section) => blocking.filter(item => item.section === section);
  const storeName = useStoreNames();
  const isMain = automaticSteps(editor).main.label === CHECK;
  return (
    <Card
      title="采用前决策与 Readiness"
      note={<Verdict facts={facts} />}
      actions={
        !isMain && (
          <RunButton
            size="small"
            uiRole="functional"
            disabled={!editable || isPolicyChanged}
            disabledReason={isPolicyChanged ? '先保存“上架与图片”的设置' : undefined}
            run={() => checkPlan(product)}
          >
            {CHECK}
          </RunButton>
        )
      }
    >
      <ul className="plan-check">
        {SECTIONS.map(([section, name, text]) => (
          <SectionRow
            key={section}
            {...{ name, editor }}
            items={of(section)}
            text={text(editor, storeName)}
          />
        ))}
        {OTHERS.filter(([section]) => of(section).length > 0).map(([section, name]) => (
          <SectionRow key={section} {...{ name, editor }} items={of(section)} />
        ))}
        <StoreRow product={product} job={job} editable={editable} />
        <QualificationRow product={product} job={job} editable={editable} />
      </ul>
      {preview && preview.warnings.length > 0 && (
        <p className="hint">非阻断提醒：{preview.warnings.join('；')}</p>
      )}
    </Card>
  );
}

function rulesText({ job: { form, preparation } }: Editor): string {
  const category = categoryNames(form).filter(Boolean).join(' / ') || '未选择';
  const read = preparation.category_rules?.fetched_at;
  return read ? `${category} · ${shortTime(read * 1000)} 读取` : category;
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
      {shortTime(checked_at)} 检查
    </>
  );
}

function SectionRow({ items, text, ...row }: ComponentProps<typeof BlockingRow> & { text?: string }) {
  if (items.length > 0) return <BlockingRow {...row} items={items} />;
  return (
    <li>
      <span>{row.name}</span>
      {row.editor.facts.preview ? <StatusTag status="通过" /> : <StatusTag kind="neutral">待检查</StatusTag>}
      <span>{text}</span>
    </li>
  );
}
