/*
 * Gives tests a link whose job lives in memory. commit stores a result by putting a new job in
 * place of the old one, and job, texts and state read whichever job is current. Results are also
 * collected in committed, in the order they came.
 */
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type {
  LinkJob,
  LinkPreparation,
  LinkState,
  ReplacedLinkState,
  SharedSkuResult,
} from '../../contract/rounds/sku-texts.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';

/** A link of a round for tests. It stores what comes of the work on its SKU texts as the sidecar does. */
export function testLink(texts: [value1: string, value2?: string][], more: Partial<LinkPreparation> = {}) {
  const skus = texts.map(
    ([value1, value2 = ''], index): DraftSku => ({ ...emptySku(`s${index}`), value1, value2 }),
  );
  const form = { spec1: '颜色', spec2: texts.some(([, value2]) => value2) ? '尺寸' : '', skus };
  const rows = values(form);
  const originals = Object.fromEntries(rows.map(row => [row.id, row]));
  // Originals, suggested and applied texts start out equal, as if no rule had changed anything.
  // Entries in more override these defaults.
  const sku_copy = { rules: [], originals, suggested: rows, applied: rows, at: '' };
  const preparation = { revision: 1, name: '保温杯', facts: [], attachments: [], sku_copy, ...more };
  let job: LinkJob = {
    id: 'round:link-1',
    revision: 1,
    preparation_revision: 1,
    form,
    preparation,
    source_digest: 'digest',
  };
  const link = { link_id: 'link-1', display_index: 1, active: true };
  const committed: SharedSkuResult[] = [];
  return {
    link,
    committed,
    job: () => job,
    // A SKU without a second text comes back as a plain string, not as a pair.
    texts: () => values(job.form).map(({ value1, value2 }) => (value2 ? [value1, value2] : value1)),
    state: async (): Promise<LinkState> => ({ job, state: { links: [link] } as LinkState['state'] }),
    async commit(result: SharedSkuResult): Promise<ReplacedLinkState> {
      committed.push(result);
      const { form, preparation, stats } = result;
      // Only a result with a form raises the revisions, from 1 to 2 the first time. Without one,
      // the form and both numbers stay, but the preparation is still replaced.
      const changed = form ? 1 : 0;
      const preparation_revision = job.preparation_revision + changed;
      // The old job object isn't changed, so a job that a test fetched earlier still shows the
      // state before the commit.
      job = {
        ...job,
        revision: job.revision + changed,
        preparation_revision,
        form: form ?? job.form,
        preparation: { ...preparation, revision: preparation_revision },
      };
      const { sku_copy_preview: preview } = preparation;
      // Uses this, so commit has to be called on the returned object and not taken out of it.
      return { ...(await this.state()), ...(preview && { preview }), ...stats };
    },
  };
}
