/*
 * Lets the seller record by hand how an uncertain execution ended. SettleDialog decides whether
 * there is anything to settle: it looks up the round and the execution named in the table's
 * settling state, and draws nothing when either is missing. OpenDialog holds the form and sends
 * the finding through table.settle. It closes by clearing settling, which is what makes
 * SettleDialog draw nothing again.
 */
import { CloseOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { useState } from 'react';
import type { MultiLinkExecution, MultiLinkTaskRow } from '../../../contract/rounds/publishing.ts';
import { ActionButton, ActionForm, ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { FailureAlert } from '../../kit/failure-alert.tsx';
import { findUnclear } from './links-to-start.ts';
import { storeLabel } from './state-labels.ts';
import { useRoundsTable, useTableState } from './use-table.ts';

interface Found {
  outcome: '成功' | '失败';
  goods_id: string;
  note: string;
}

const OUTCOMES = [
  { value: '成功', label: '已上架' },
  { value: '失败', label: '没上架' },
];

/** The seller tells what they have found in the store, where nobody else knows. */
export function SettleDialog() {
  const settling = useTableState(state => state.settling);
  const row = useTableState(({ rounds }) => rounds?.[settling?.plan_id ?? '']);
  // Meanwhile somebody may have settled it elsewhere.
  const execution = useTableState(({ rounds }) => findUnclear(rounds, settling));
  // Also takes an open dialog away as soon as its execution is no longer uncertain, together with
  // whatever was typed into it.
  if (!row || !execution) return null;
  // The key gives each execution a form of its own. The form reads its initial values only when it
  // is mounted, so without the key a second execution would show the goods_id and note of the
  // first.
  return <OpenDialog key={execution.execution_id} row={row} execution={execution} />;
}

function OpenDialog({ row, execution }: { row: MultiLinkTaskRow; execution: MultiLinkExecution }) {
  const table = useRoundsTable();
  useFocusAfter();
  const [form] = ActionForm.useForm<Found>();
  // Watched, so that the goods_id field follows the choice. The value is undefined until the form
  // has mounted, which is why the field is compared with 失败 below: while nothing is known, the id
  // counts as required, in keeping with the initial outcome.
  const outcome = ActionForm.useWatch('outcome', form);
  const [saving, setSaving] = useState(false);
  const [failure, setFailure] = useState('');
  const { task_id, execution_id, store_record_id } = execution;
  const store = row.stores.find(store => store.store_record_id === store_record_id);
  // Compares by identity. This works because findUnclear returns the very object that hangs in the
  // row's links; a copy of the execution would find no link, and the title would be blank.
  const link = row.links.find(({ executions }) => executions.includes(execution));

  const close = () => table.change({ settling: null });
  // An empty reason from settle means success. Otherwise the dialog stays open with its entries
  // and shows the reason, so the seller can try again. The id goes along only with 成功: " 123 " is
  // sent as "123", but as an empty text if the seller then switches to 失败, although the disabled
  // field still shows it.
  const save = async ({ outcome, goods_id, note }: Found) => {
    setSaving(true);
    const found = { outcome, note: note.trim(), goods_id: outcome === '成功' ? goods_id.trim() : '' };
    const reason = await table.settle({ task_id, execution_id, ...found });
    setSaving(false);
    setFailure(reason);
    if (!reason) close();
  };
  // While saving, neither the button nor the other ways to cancel close the dialog, so a failure
  // still has a place to appear.
  return (
    <ActionModal
      open
      title="核对执行结果"
      onCancel={() => saving || close()}
      footer={
        <div className="controls">
          <ActionButton autoFocus icon={<CloseOutlined />} disabled={saving} onClick={close}>
            返回
          </ActionButton>
          <ActionButton type="primary" uiRole="primary" loading={saving} onClick={form.submit}>
            保存结果
          </ActionButton>
        </div>
      }
    >
      <p className="settled-link">
        <strong>
          {row.product_code} · 链接 {link?.display_index} · {store && storeLabel(store)}
        </strong>
        <br />
        商品可能已经在店铺里。请先到店铺后台，按标题找一找：
        <br />
        {link?.title}
      </p>
      <ActionForm<Found>
        form={form}
        name="settle-link"
        layout="vertical"
        requiredMark={false}
        scrollToFirstError={{ focus: true }}
        initialValues={{ outcome: '成功', goods_id: execution.goods_id, note: '已在店铺后台核对' }}
        onFinish={found => void save(found)}
      >
        <ActionForm.Item name="outcome" label="核对结果">
          <Select options={OUTCOMES} />
        </ActionForm.Item>
        <ActionForm.Item
          name="goods_id"
          label="平台商品 ID"
          dependencies={['outcome']}
          rules={[{ required: outcome !== '失败', whitespace: true, message: '请填写平台商品 ID' }]}
        >
          <Input placeholder="在店铺后台的商品列表里" disabled={outcome === '失败'} />
        </ActionForm.Item>
        <ActionForm.Item
          name="note"
          label="核对依据"
          rules={[{ required: true, whitespace: true, message: '请填写核对依据' }]}
        >
          <Input.TextArea autoSize={{ minRows: 2, maxRows: 4 }} />
        </ActionForm.Item>
      </ActionForm>
      <FailureAlert failure={failure} />
    </ActionModal>
  );
}
