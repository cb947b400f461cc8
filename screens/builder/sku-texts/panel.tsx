/*
 * Reads the texts of the item's SKUs and shows the editor for them in a section that can be
 * folded. A job arrives either from a read or from a request that the editor has sent, and both
 * ways end in `take`. Reads can overlap when the item changes quickly, so an answer counts only
 * while its read is the newest.
 */
import { useCallback, useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { userErrorText } from '../../kit/error-text.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { ReadContent } from '../../kit/page/index.ts';
import type { SkuTableItem } from '../sku-table/item.ts';
import { draftTextsRunner, readDraftTexts } from './draft-texts.ts';
import { SkuCopyEditor } from './editor.tsx';
import type { SkuCopyHost, SkuCopyJob } from './product.ts';

interface Props {
  item: SkuTableItem;
  editable: boolean;
  /** Ids of the ticked SKUs. */
  selected: readonly string[];
  host: SkuCopyHost;
  /** It is what the seller has asked for, and needs no further click. */
  isOpen?: boolean;
}

/** A section beside a table of SKUs, in which the seller changes the texts of many SKUs at once. */
export function BuilderSkuCopyPanel({ item, editable, selected, host, isOpen = false }: Props) {
  // It never returns to false. The editor is first mounted when the section opens and stays
  // mounted when it is folded, so its entries survive.
  const [opened, setOpened] = useState(isOpen);
  const [job, setJob] = useState<SkuCopyJob>();
  const [failure, setFailure] = useState('');
  const [reads] = useState(onlyNewest);
  // Lets `read` use the newest item and host while remaining the same function.
  const latest = useRef({ item, host });
  useLayoutEffect(() => {
    latest.current = { item, host };
  });

  const take = useCallback(
    (job: SkuCopyJob) => {
      // Open reads are dropped first, as one that began earlier could bring an older job and
      // overwrite this one.
      reads.dropOpen();
      setJob(job);
      setFailure('');
    },
    [reads],
  );
  const read = useCallback(async () => {
    const { item, host } = latest.current;
    const isNewest = reads.begin();
    try {
      const job = await ('getJob' in host ? host.getJob(item) : readDraftTexts(item.id));
      if (isNewest()) take(job);
    } catch (failure) {
      // The failure of an overtaken read is ignored like its answer.
      if (isNewest()) setFailure(userErrorText(failure));
    }
  }, [reads, take]);
  // A new revision of the product or of its preparation asks for a new read, but an edit of the
  // form alone doesn't. The cleanup drops the read of the former revision.
  useEffect(() => {
    void read();
    return reads.dropOpen;
  }, [item.id, item.revision, item.preparation?.revision]);

  // A product plan brings its own runner. For a draft, the runner is built here and gets `take` to
  // hand over a new job.
  const action = useMemo(
    () => ('runAction' in host ? host.runAction : draftTextsRunner(host, take)),
    [host, take],
  );

  // After a change of item, the former job is held back until the new one is there.
  const shown = job?.id === item.id ? job : undefined;
  // With a hundred SKUs, the editor would slow down the table above it.
  const form = useDeferredValue(item.form);
  const ticked = useMemo(
    () => selected.filter(id => form.skus?.some(sku => sku.id === id)),
    [selected, form],
  );
  return (
    <details className="builder-section" open={isOpen} onToggle={() => setOpened(true)}>
      <summary>
        规格值文案<small>给规格文字加前缀、后缀，或替换其中的文字</small>
      </summary>
      {opened && (
        <ReadContent name="规格文案" content={shown} failure={failure} read={read}>
          {job => (
            <SkuCopyEditor
              key={item.id}
              job={job}
              form={form}
              selected={ticked}
              disabled={!editable}
              action={action}
            />
          )}
        </ReadContent>
      )}
    </details>
  );
}
