import type { Payload } from '../../contract/commands/index.ts';
import { isRecord } from '../../contract/payload.ts';
import { REVISION_CONFLICT } from '../../contract/recognized-messages.ts';
import type { SharedSkuCommit } from '../../contract/rounds/actions.ts';
import type { LinkJob, LinkState, SharedSkuResult } from '../../contract/rounds/sku-texts.ts';
import { areOfSkus, entryOf } from '../../contract/skus/original-texts.ts';
import type { SkuDimension } from '../../contract/skus/texts.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { type CopiedDraft, create as createEngine } from '../../skus/texts/sop-sku-copy/index.ts';

/** With this, one link of a round is read and changed. The sidecar keeps it, and decides about each change. */
export interface SharedSkuRound {
  state(payload: Payload): Promise<LinkState>;
  send(payload: Payload): Promise<unknown>;
  /** Names the line of the sidecar that is answered. */
  line?: Pick<SharedSkuCommit, '_sku_bridge_token' | '_sku_bridge_request_id'>;
  /** What the seller chose in a dialog of the host. It never comes from a payload. */
  trusted?: { import_record?: unknown };
}

const PASSED_ON: readonly unknown[] = ['draft_changed', 'sku_copy_candidates'];

const engine = createEngine<CopiedDraft>({
  // The commit brings the form to the sidecar, which counts the changes.
  invoke: async (_, { revision, form }) => ({ revision: revision + 1, form }),
  changed: () => {},
  hash: writtenDigest,
  replaces: 'originals',
});

/**
 * Works on the SKU texts of a link by the same rules as on those of a draft. The engine gets a copy, and only what has come of
 * it goes to the sidecar.
 */
export function create({ state, send, line, trusted = {} }: SharedSkuRound) {
  const commit = (payload: Payload, result: SharedSkuResult) => {
    // The payload has the revisions that it is for.
    const change: Partial<SharedSkuCommit> = {
      operation: 'shared_commit',
      _trusted_shared_result: result,
      ...line,
    };
    return send({ ...payload, ...change });
  };
  return async (payload: Payload): Promise<unknown> => {
    const { operation = 'get' } = payload;
    const shown = await state(payload);
    if (!isRecord(shown?.job?.form) || !isRecord(shown.job.preparation))
      throw refuse('没有读到这个链接的规格文字，请再试一次');
    if (operation === 'get') return shown;
    const job = structuredClone(shown.job);
    if (payload.revision !== job.revision || payload.preparation_revision !== job.preparation_revision)
      throw refuse(REVISION_CONFLICT);
    if (PASSED_ON.includes(operation)) return send(payload);

    const { revision, form, preparation } = job;
    const draft = { revision, form };
    switch (operation) {
      case 'sku_copy_preview': {
        const { restore, rules } = payload;
        engine.preview(job, draft, restore ? { restore: true } : { rules });
        return commit(payload, { kind: 'preview', preparation });
      }
      case 'sku_copy_apply': {
        const { token, confirmed_claims = [] } = payload as { token: string; confirmed_claims?: string[] };
        const applied = await engine.apply(job, draft, { token, confirmed_claims });
        return commit(payload, { kind: 'apply', form: applied.form, preparation });
      }
      case 'sku_copy_replace': {
        const { updated, ...stats } = await engine.replace(job, draft, payload);
        if (stats.hit_sku_count === 0) return { ...shown, ...stats };
        return commit(payload, { kind: 'replace', form: updated.form, preparation, stats });
      }
      case 'sku_claims_import':
        if (!trusted.import_record) throw refuse('确认记录必须由软件的文件窗口选择');
        engine.importClaims(job, draft, { record: trusted.import_record });
        return commit(payload, { kind: 'import', preparation });
      default:
        throw refuse('不支持的规格文案操作');
    }
  };
}

/** Whether one of the two SKU texts still says what the product says. Nobody has changed it, and no earlier words are in it. */
export function initialColumn({ form, preparation }: LinkJob, dimension: SkuDimension): boolean {
  const { draft_change, sku_copy } = preparation;
  if (!sku_copy || draft_change?.[dimension]) return false;
  const { originals, applied, replaced } = sku_copy;
  return (
    areOfSkus(applied, form) &&
    applied.every(
      row =>
        row[dimension] === entryOf(originals, row.id)?.[dimension] &&
        entryOf(replaced, row.id)?.[dimension] === undefined,
    )
  );
}
