import { groupedErrorText } from '../../../kit/error-text.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import type { Editor } from '../editor.ts';
import { listingSteps } from '../listing-progress.ts';
import { takeWay } from '../steps.ts';
import { Differences } from './differences.tsx';

/** How far the listing of the adopted plan is, and whether the draft still says what was adopted. */
export function ListingCard({ editor }: { editor: Editor }) {
  const { job, facts } = editor;
  const { execution_status, error, adopted_version: version } = facts.record;
  return (
    <Card title="上架进度" note={execution_status}>
      <ul className="plan-check">
        {listingSteps(job).map(({ name, state, kind, text, way }) => (
          <li key={name}>
            <span>{name}</span>
            <StatusTag kind={kind}>{state}</StatusTag>
            <span>{text}</span>
            {way && <RowButton onClick={() => void takeWay(editor, way)}>{way.label}</RowButton>}
          </li>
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
