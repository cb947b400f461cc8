/*
 * Tells the seller how far an adopted plan has come. A plan adopted with its stores gets a list:
 * first what is still to be settled about store, certificate and images, then the steps of the
 * listing. A plan adopted for its contents alone gets a hint instead, and its error stands in the
 * line about the adopted version. Below both, a table sets the adopted texts against those of the
 * draft.
 */
import { Table } from 'antd';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { groupedErrorText } from '../../../kit/error-text.ts';
import { Card, RowButton, SampleTag } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { useStoreNames } from '../../store-names.ts';
import { differences } from '../changes-since-adoption.ts';
import type { Editor } from '../editor.ts';
import { listingProgress } from '../listing-progress.ts';
import { storeVerdict } from '../store-requirements.ts';
import { takeWay } from '../where-to-settle.ts';
import { BlockingRow, QualificationRow, StoreRow } from './rows-to-settle.tsx';

/** How far the listing of the adopted plan is, and whether the draft still says what was adopted. */
export function ListingCard({ editor }: { editor: Editor }) {
  const { adopted_version: version, execution_status, error } = editor.facts.record;
  // An empty list of runtime entries counts as not sent, just like a missing one.
  const isSent = Boolean(editor.job.runtime?.length);
  // Shown in the version line while there is a status and nothing was sent. A status S with an
  // error E reads "S：E", and without an error just "S". The error is added for plans of contents
  // alone, because ListingSteps shows it for the others.
  const progress = [
    sellerText(execution_status ?? ''),
    version?.product_plan_only && error && groupedErrorText(error),
  ];
  const storeName = useStoreNames();
  const { store_ids = [], publish_date } = version?.builder_snapshot ?? {};
  // A missing date is filtered out, so that the joined note doesn't end in a separator.
  const target = [...store_ids.map(storeName), publish_date && `${publish_date} 发布`].filter(Boolean);
  return (
    <Card
      title="上架进度"
      note={
        <>
          {target.join(' · ')} {isSent && <SampleTag />}
        </>
      }
    >
      {version && !version.product_plan_only ? (
        <ListingSteps editor={editor} />
      ) : (
        <p className="hint">
          {isSent ? '进度请看上架任务。' : '方案内容已经固定。店铺、价格和图片在商品填写页继续准备。'}
        </p>
      )}
      <Differences editor={editor} />
      {version && (
        <p className="hint">
          已采用第 {version.revision} 版方案
          {execution_status && !isSent && ` · ${progress.filter(Boolean).join('：')}`}
          {version.image_profile && ` · 图片渠道：${version.image_profile.name}`}
        </p>
      )}
    </Card>
  );
}

/**
 * The rows that ask the seller for something stand above the steps, and each goes away once its
 * condition is met.
 */
function ListingSteps({ editor }: { editor: Editor }) {
  const { product, job, state, facts } = editor;
  const { error } = facts.record;
  const steps = listingProgress(job);
  // A step that is a warning or an error takes the place of the general error line below, so that
  // a stop isn't told twice.
  const isExplained = steps.some(({ kind }) => kind === 'warning' || kind === 'error');
  // All blocking items about images share one row, whose button follows the first of them.
  // BlockingRow needs at least one item, hence the check of the length below. Items of other
  // sections get no row here.
  const images = facts.blocking.filter(({ section }) => section === 'images');
  const { issues = [], platform_qualification: found } = job.preparation;
  // Before the store was asked, nobody has to answer for it.
  const asksForCertificate = found !== undefined && issues.some(({ field }) => field === 'qualification');
  return (
    <>
      <ul className="plan-check">
        {!storeVerdict(job).isVerified && <StoreRow product={product} job={job} editable={state.editable} />}
        {asksForCertificate && <QualificationRow product={product} job={job} editable={state.editable} />}
        {images.length > 0 && <BlockingRow name="图片规划" items={images} editor={editor} />}
        {steps.map(({ name, state, kind, text, way }) => (
          <li key={name}>
            <span>{name}</span>
            <StatusTag kind={kind}>{state}</StatusTag>
            <span>{text}</span>
            {way && <RowButton onClick={() => void takeWay(editor, way)}>{way.label}</RowButton>}
          </li>
        ))}
      </ul>
      {error && !isExplained && <p className="plan-editor-fault">上次没有继续：{groupedErrorText(error)}</p>}
    </>
  );
}

const COLUMNS = [
  { title: '项目', dataIndex: 'name', width: 110 },
  { title: '已采用的方案', dataIndex: 'adopted' },
  { title: '现在的商品', dataIndex: 'draft' },
];

/** Both truths, where the draft isn't any more what was adopted. */
function Differences({ editor: { job } }: { editor: Editor }) {
  // The hook is called before the early return, because React needs the same hooks in each render.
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
