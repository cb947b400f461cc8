/*
 * Connects the shared editor of SKU texts to the store that the open round keeps for this link.
 * The store supplies the job and takes the actions and drafts, while polling asks it to follow the
 * SKU revision of the round.
 */
import { Alert } from 'antd';
import { useEffect, useSyncExternalStore } from 'react';
import type { SkuDimension } from '../../../contract/skus/texts.ts';
import { SkuCopyEditor } from '../../builder/sku-texts/index.ts';
import { ReadContent } from '../../kit/page/index.ts';
import { startPolling } from '../../kit/polling.ts';
import { useIsClosed } from '../closed-reason.ts';
import { useOpenRound, useRound } from '../use-round.ts';

const READ_AGAIN_MS = 2000;
const BOTH: readonly SkuDimension[] = ['value1', 'value2'];
const FIRST: readonly SkuDimension[] = ['value1'];

/** The editor of the SKU texts. What it changes waits below the link's images until the seller adopts it. */
export function LinkSkuCopyPanel({ linkId }: { linkId: string }) {
  const isClosed = useIsClosed();
  const texts = useOpenRound().texts(linkId);
  // Both functions are passed without their object, so they must work without it. The restart
  // count is the key of the editor: when it changes, a new editor is mounted and the local state
  // of the old one is lost.
  const { job, readFailure, failure, restarts } = useSyncExternalStore(texts.subscribe, texts.state);
  // Zero stands for a link without a SKU entry. A new revision ends the old polling and starts
  // another.
  const revision = useRound(({ sku }) => sku.links[linkId]?.revision ?? 0);
  // It only reads when there is something new, or after a failed read.
  useEffect(
    () => startPolling({ everyMs: () => READ_AGAIN_MS, read: () => texts.follow(revision) }),
    [texts, revision],
  );
  return (
    <ReadContent
      name="规格文案"
      content={job ?? undefined}
      failure={readFailure}
      read={() => texts.follow(revision)}
    >
      {job => (
        <>
          <SkuCopyEditor
            key={restarts}
            job={job}
            form={job.form}
            disabled={isClosed}
            action={texts.run}
            onDraftChange={texts.keepEntered}
            defaultDimensions={hasSecondText(job.form) ? BOTH : FIRST}
            defaultPosition="prefix"
            candidateCount={1}
            explicitAdoption
          />
          {failure && (
            <Alert
              className="alert-line notice-below"
              type="warning"
              showIcon
              title="刚才填写的内容还没有保存，继续填写时会再保存一次"
              description={failure}
            />
          )}
        </>
      )}
    </ReadContent>
  );
}

/**
 * Decides whether both dimensions are preselected. Values of '' and 'L' give both; if all are
 * empty and the second spec has no name, only the first is chosen.
 */
function hasSecondText({ spec2, skus = [] }: { spec2?: string; skus?: { value2: string }[] }): boolean {
  return Boolean(spec2) || skus.some(({ value2 }) => value2 !== '');
}
