/*
 * Draws the card that tells whether a plan is ready to be adopted. The blocking items are grouped
 * by section: a section with items becomes a row with its reasons, and a main section without any
 * is listed as passed, or as waiting while there is no preview. The rows for the store and the
 * certificate join them when the store verdict names a problem. Forbidden words and warnings that
 * don't block come last.
 */
import { categoryNames, targetStores } from '../../../../contract/listings/drafts.ts';
import type { BlockingItem } from '../../../../contract/products/plan-readiness.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { useStoreNames } from '../../store-names.ts';
import type { Editor } from '../editor.ts';
import { storeVerdict } from '../store-requirements.ts';
import { useAutomaticCheck } from '../use-automatic-check.ts';
import { FIELDS } from '../where-to-settle.ts';
import { ForbiddenWords } from './forbidden-words-found.tsx';
import { BlockingRow, QualificationRow, StoreRow } from './rows-to-settle.tsx';

type Section = BlockingItem['section'];

/** What is checked before an adoption. */
const SECTIONS: [Section, string][] = [
  ['store', '目标店铺'],
  ['category', '目标类目'],
  ['attributes', '商品属性'],
  ['sku', 'SKU'],
  ['images', '图片'],
  ['title', '标题'],
];
/** These are only listed when something is wrong. */
const OTHERS: [Section, string][] = [
  ['execution_policy', '上架方式'],
  ['facts', '商品资料'],
  ['copy', '商品文案'],
];

/** Whether the plan can be carried out, with the way to settle what stands in its way. */
export function ReadinessCard({ editor }: { editor: Editor }) {
  const { product, job, facts, state, editable } = editor;
  // No blocking items means 通过 only together with a preview. Without one, the same empty list is
  // shown as 待检查.
  const { preview, blocking } = facts;
  useAutomaticCheck(editor);
  const storeName = useStoreNames();
  const { form } = job;
  // Rows follow the order of the two lists, not that of the items, and sections without items are
  // dropped, so BlockingRow gets at least one. Items for sku, store and sku give a store row with
  // one item, then a SKU row with two.
  const open = [...SECTIONS, ...OTHERS].flatMap(([section, name]) => {
    const items = blocking.filter(item => item.section === section);
    return items.length > 0 ? [{ section, name, items }] : [];
  });
  const isOpen = (section: Section) => open.some(row => row.section === section);
  // Empty category names are filtered out before joining, so 'A', '' and 'C' read 'A / C' without
  // a stray slash.
  const summary = [
    `目标店铺：${targetStores(form).map(storeName).join('、') || '未选择'}`,
    `目标类目：${categoryNames(form).filter(Boolean).join(' / ') || '未选择'}`,
    `商品属性：${form.attributes?.length ?? 0} 项`,
    `SKU：${form.skus?.length ?? 0} 条`,
  ];
  // A problem is enough to show the list, even when no section is blocked.
  const { problem } = storeVerdict(job);
  return (
    <Card title="采用前决策与 Readiness" note="改动后自动检查">
      <p className="plan-editor-summary">{summary.join('；')}</p>
      <ul className="plan-editor-passed">
        {SECTIONS.filter(([section]) => !isOpen(section)).map(([section, name]) => (
          <li key={section}>
            {preview ? <StatusTag status="通过" /> : <StatusTag kind="neutral">待检查</StatusTag>} {name}
          </li>
        ))}
      </ul>
      {(open.length > 0 || problem) && (
        <ul className="plan-check">
          {open.map(({ section, name, items }) => (
            <BlockingRow key={section} name={name} items={items} editor={editor} />
          ))}
          {/* Otherwise the store is asked with the adoption, and tells all of it. */}
          {problem && (
            <>
              <StoreRow product={product} job={job} editable={editable} />
              <QualificationRow product={product} job={job} editable={editable} />
            </>
          )}
        </ul>
      )}
      {facts.hits.length > 0 && (
        <div id={FIELDS.hits} tabIndex={-1} className="plan-editor-hits">
          <ForbiddenWords editor={editor} hits={facts.hits} />
        </div>
      )}
      {preview && preview.warnings.length > 0 && !state.work && (
        <p className="hint">非阻断提醒：{preview.warnings.map(sellerText).join('；')}</p>
      )}
    </Card>
  );
}
