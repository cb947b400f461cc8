/*
 * Shows the texts in which the draft has moved away from the adopted plan, side by side, and
 * renders nothing while both agree.
 */
import { Table } from 'antd';
import { useStoreNames } from '../../store-names.ts';
import { differences } from '../differences.ts';
import type { Editor } from '../editor.ts';

/**
 * A side that is undefined, such as the draft's text of a removed SKU, leaves its cell empty.
 */
const COLUMNS = [
  { title: '项目', dataIndex: 'name', width: 110 },
  { title: '已采用的方案', dataIndex: 'adopted' },
  { title: '现在的商品', dataIndex: 'draft' },
];

/** Both truths, where the draft isn't any more what was adopted. */
export function Differences({ editor: { job } }: { editor: Editor }) {
  const rows = differences(job, useStoreNames());
  if (rows.length === 0) return null;
  return (
    <section className="plan-editor-differences" aria-label="采用后的改动">
      <strong>采用后有 {rows.length} 处改动</strong>
      <p className="hint">上架只用已采用的内容。请改回一致，或重新采用方案。</p>
      <Table size="small" rowKey="name" columns={COLUMNS} dataSource={rows} pagination={false} />
    </section>
  );
}
