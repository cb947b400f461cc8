/*
 * Shows the way of an adopted plan to its stores as one list. A row for the store comes first
 * until the store is verified, then the steps if the plan was adopted with its stores, then a row
 * for each blocking item. Below the list stand the last error, the texts that changed since
 * adoption, and the adopted version.
 */
import { groupedErrorText } from '../../../kit/error-text.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { useStoreNames } from '../../store-names.ts';
import { storeVerdict } from '../actions.ts';
import type { Editor } from '../editor.ts';
import { listingSteps } from '../listing-progress.ts';
import { takeWay } from '../steps.ts';
import { BlockingRow } from './blocking-row.tsx';
import { Differences } from './differences.tsx';
import { StoreRow } from './store-row.tsx';

/** How far the listing of the adopted plan is, and whether the draft still says what was adopted. */
export function ListingCard({ editor }: { editor: Editor }) {
  const { job, facts } = editor;
  const { error, adopted_version: version } = facts.record;
  const storeName = useStoreNames();
  const { store_ids = [], publish_date } = version?.builder_snapshot ?? {};
  // Filtering drops a missing date, so that no separator is left hanging: two stores without a
  // date give "A · B". With neither stores nor date the joined text is empty, and the note says
  // where stores are chosen.
  const target = [...store_ids.map(storeName), publish_date && `${publish_date} 发布`].filter(Boolean);
  // A plan adopted for its contents alone has no steps to show here.
  const isListed = version && !version.product_plan_only;
  return (
    <Card title="上架进度" note={target.join(' · ') || '店铺在上架页选择'}>
      <ul className="plan-check">
        {!storeVerdict(job).isVerified && (
          <StoreRow product={editor.product} job={job} editable={editor.state.editable} />
        )}
        {isListed &&
          listingSteps(job).map(({ name, state, kind, text, way }) => (
            <li key={name}>
              <span>{name}</span>
              <StatusTag kind={kind}>{state}</StatusTag>
              <span>{text}</span>
              {way && <RowButton onClick={() => void takeWay(editor, way)}>{way.label}</RowButton>}
            </li>
          ))}
        {facts.blocking.map(item => (
          <BlockingRow key={`${item.code} ${item.field}`} name="方案" items={[item]} editor={editor} />
        ))}
      </ul>
      {error && <p className="plan-editor-fault">上次没有继续：{groupedErrorText(error)}</p>}
      <Differences editor={editor} />
      {version && (
        <p className="hint">
          已采用第 {version.revision} 版方案
          {version.image_profile && ` · 图片渠道：${version.image_profile.name}`}
        </p>
      )}
    </Card>
  );
}
