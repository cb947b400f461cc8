import { Table } from 'antd';
import { ask, RunButton } from '../../../kit/actions/index.ts';
import { useStoreNames } from '../../store-names.ts';
import { adoptAgain } from '../actions.ts';
import { differences } from '../differences.ts';
import type { Editor } from '../editor.ts';

const COLUMNS = [
  { title: '项目', dataIndex: 'name', width: 110 },
  { title: '已采用', dataIndex: 'adopted' },
  { title: '现在的商品', dataIndex: 'draft' },
];

/** Both truths, where the draft isn't any more what was adopted, and the way to make them one again. */
export function Differences({ editor }: { editor: Editor }) {
  const { product, job, state } = editor;
  const rows = differences(job, useStoreNames());
  if (rows.length === 0) return null;
  const again = async () => {
    const agreed = await ask({
      title: '按现在的商品重新采用方案',
      content: `${rows.length} 处改动会进入新的一版方案。已经采用的那一版仍可查看。`,
      okText: '重新采用',
      cancelText: '返回',
    });
    if (agreed) await adoptAgain(product);
  };
  return (
    <section aria-label="采用后的改动">
      <div className="controls">
        <strong>采用后有 {rows.length} 处改动</strong>
        <span className="hint">上架只用已采用的内容。请改回一致，或重新采用。</span>
        <div className="controls-end">
          <RunButton uiRole="functional" size="small" disabled={!state.editable} run={again}>
            重新采用
          </RunButton>
        </div>
      </div>
      <Table size="small" rowKey="name" columns={COLUMNS} dataSource={rows} pagination={false} />
    </section>
  );
}
