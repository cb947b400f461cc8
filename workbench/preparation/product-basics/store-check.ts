/*
 * Compares a draft with the store's own page for new products, in two steps. observeStore() only
 * reads the page and hands on an Attempt; takeObservation() writes the outcome into the job's
 * preparation. The attempt and the certificates are recorded in any case, while the options are
 * replaced only if the seller hasn't verified the same ones. Each way through the second step
 * stores the job before it returns the view.
 */
import type { Sent } from '../../../contract/commands/on-products.ts';
import { categoryNames } from '../../../contract/listings/drafts.ts';
import type {
  StoreObservation,
  StoreObservationRequest,
} from '../../../contract/listings/store-observation.ts';
import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { OptionsCheck } from '../../../contract/products/preparation.ts';
import { same } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { changed } from '../changes.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductDraft } from '../record.ts';
import type { Services, Step, Work } from '../work.ts';
import { qualificationIssue, qualificationSignature } from './certificates.ts';
import { platformQualificationObservation } from './index.ts';
import { optionSignature } from './lapsed-store-check.ts';

/** What the store's own page for new products shows, or why it couldn't be read. */
interface Attempt {
  /**
   * Null when the page couldn't be read; `error` then holds the reason, and is empty otherwise.
   */
  observation: StoreObservation | null;
  error: string;
}

/** Looks at the store's own page for new products, in the draft's category. */
export const observeStore: Step<Attempt, Sent<'verify_store'>> = async ({ draft, body }, { invoke }) => {
  const { store_id, spec1 } = draft.form;
  if (!store_id) throw refuse('请先选择目标店铺，再保存');
  const categories = categoryNames(draft.form);
  // The second specification is optional, but the page can't be found or compared without a full
  // category and the first one.
  if (!categories.every(Boolean) || !spec1) throw refuse('请先选择完整三级类目并填写规格类型，再保存');
  const editor_url = editorUrl(body);
  // From here on a failure is returned and not thrown, so that takeObservation() can record it.
  // The refusals above end the action before anything is recorded.
  try {
    const request: StoreObservationRequest = { store_id, categories };
    if (editor_url) request.editor_url = editor_url;
    return { observation: await invoke('builder.sop_store_options', request), error: '' };
  } catch (error) {
    return { observation: null, error: messageOf(error) };
  }
};

/** Notes whether the store takes the category and the names of the SKUs' texts, and which certificates it demands. */
export async function takeObservation(
  work: Work<Sent<'verify_store'>>,
  services: Services,
  { observation, error }: Attempt,
): Promise<ProductView> {
  const { job, draft, body, persist } = work;
  const { preparation } = job;
  const { form } = draft;
  const category = categoryNames(form);
  const specs = specNames(draft);
  const matched = observation !== null && shows(observation, draft);
  // An error in reading goes before the general message, which is meant for a page that was read
  // but doesn't fit.
  const problem = matched ? '' : error || '店铺后台的类目或规格名称和这里的不同，请修改后再核对';
  const store_id = form.store_id ?? '';
  const page_url = observation?.page_url || editorUrl(body);
  // The page's time is in seconds and Date wants milliseconds: 1700000000 becomes
  // 2023-11-14T22:13:20.000Z. A match implies a time above zero.
  const checked_at = matched ? new Date(observation.captured_at * 1000).toISOString() : '';
  preparation.store_verification_attempt = {
    matched,
    error: problem,
    at: new Date().toISOString(),
    observation,
  };

  // The certificates are judged without regard to the specifications. If those don't match, even a
  // "clear" result is stored as "untrusted".
  const found = platformQualificationObservation(observation, store_id, category, editorUrl(body));
  preparation.platform_qualification = {
    ...found,
    status: matched ? found.status : 'untrusted',
    store_id,
    store_name: observation?.store_name ?? '',
    category,
    editor_url: page_url,
    source: 'store_browser',
    signature: qualificationSignature(form),
    checked_at,
  };

  // The signature ties a check to the form that it was made for. After a relevant edit the two
  // differ, and the seller's check no longer holds back the page's result.
  const signature = optionSignature(form);
  const { verified, mode, signature: known } = preparation.options;
  if (verified && mode !== 'platform' && known === signature) {
    // The seller has checked this already, and that stands. But there may be news about certificates.
    if (qualificationIssue(preparation, form)) preparation.confirmed = null;
    // Not changed(): the options stay as they are, and work based on them needn't lapse.
    await persist();
    return viewProduct(services, job, draft);
  }
  // Without an observation this text would start with "undefined", so it is used only for a match.
  const seen = `${observation?.store_name} · 当前后台编辑页 ${page_url}`;
  const check: OptionsCheck = {
    verified: matched,
    mode: 'platform',
    store_id,
    signature,
    source: matched ? `${seen} · 类目 ${category.join(' / ')} · 规格 ${specs.join(' / ')}` : '',
    checked_at,
    error: problem,
  };
  // The old options come first, so that fields unknown to the check, such as
  // oneclick_intake_pending, are kept.
  preparation.options = {
    ...preparation.options,
    ...check,
    observation: observation && summary(observation),
  };
  await changed(work, draft);
  return viewProduct(services, job, draft);
}

/** Whether the page is that of the draft's store and category, and offers the names of the SKUs' texts. */
function shows(observation: StoreObservation, draft: ProductDraft): boolean {
  // The category must agree in full, but the page may offer more specifications than the draft
  // uses, in any order.
  const { platform, store_id, category, specs, captured_at } = observation;
  return (
    platform === true &&
    store_id === draft.form.store_id &&
    same(category, categoryNames(draft.form)) &&
    captured_at > 0 &&
    specNames(draft).every(name => specs.includes(name))
  );
}

function specNames({ form }: ProductDraft): string[] {
  // An unused second name must not be looked for on the page: " 颜色 " and "" give just "颜色".
  return [form.spec1, form.spec2].map(name => name.trim()).filter(Boolean);
}

/**
 * Empty means that no particular page was asked for. The request then leaves it out, and the
 * certificates aren't tied to one.
 */
function editorUrl({ editor_url }: Work['body']): string {
  return typeof editor_url === 'string' ? editor_url.trim() : '';
}

/**
 * Leaves out what the page says about certificates. The whole observation is in
 * store_verification_attempt.
 */
function summary({ category, specs, store_name, page_url, captured_at, warnings }: StoreObservation) {
  return { category, specs, store_name, page_url, captured_at, warnings };
}
