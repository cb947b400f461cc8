/*
 * Gathers the operations on a product into one table, keyed by the names that clients send, and
 * looks them up there. Most entries wrap a handler from another module in `change`, `look` or
 * `ask`; `ask` takes two handlers, one that gets an answer and one that takes it over. Others,
 * such as `generatePlan`, are put in as they are. The actions of `oneclickActions` are spread in
 * between, so a name that occurs twice goes to the entry that stands later. Renaming a key changes
 * what clients must send.
 */
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { confirmProduct, listIssues } from './confirm-product.ts';
import { readRecords, takeRecord } from './feishu-records.ts';
import { reclassifyPhotos } from './files/change-photo-roles.ts';
import { workOnImages } from './image-workbench-actions/index.ts';
import { oneclickActions } from './oneclick/actions.ts';
import { confirmOneclickIntake, recognizeOneclickIntake } from './oneclick/photo-recognition/index.ts';
import { claimRequest, openRequest, reportProgress } from './orders/open-and-claim.ts';
import { proposeTitles, selectTitle } from './orders/ordered-title.ts';
import { acceptReceipt } from './orders/results/index.ts';
import { checkReadiness, readStores } from './plan-stage/adopt/check-plan.ts';
import { adoptShownPlan } from './plan-stage/adopt/index.ts';
import { prepareModules } from './plan-stage/after-adoption/index.ts';
import { orderImages } from './plan-stage/after-adoption/order-images.ts';
import { setCopy } from './plan-stage/edits/index.ts';
import { savePolicy } from './plan-stage/edits/publishing-policy.ts';
import { readSpecRules, refreshSkuPlan, setSpecNames } from './plan-stage/edits/sku-plan.ts';
import { setTitle } from './plan-stage/edits/title-and-selling-points.ts';
import { generatePlan } from './plan-stage/generate/index.ts';
import { prepareListing, saveListing } from './plan-stage/go-on-to-listing.ts';
import { copyBulk, copySkill, copyStatus } from './plan-stage/listing-texts/index.ts';
import { chooseStrategy } from './plan-stage/reference-strategy.ts';
import {
  adoptCategory,
  keepBenchmark,
  keepCategories,
  proposeCategories,
} from './product-basics/category-and-benchmark.ts';
import {
  fillAttributes,
  keepCategoryRules,
  proposeAttributes,
  readCategoryRules,
  saveAttributes,
} from './product-basics/category-attributes.ts';
import { observeStore, takeObservation } from './product-basics/store-check.ts';
import { listStyles, saveStyle } from './product-basics/store-styles.ts';
import { saveProduct } from './save/index.ts';
import {
  applySkuCopy,
  confirmSkuLimits,
  importSkuClaims,
  previewSkuCopy,
  proposeSkuCopy,
  replaceSkuTexts,
} from './skus/change-sku-texts.ts';
import { readLiveTable, refreshSource } from './skus/refresh-source.ts';
import { applyMatrix, confirmSkus, previewMatrix, produceSkus } from './skus/skus-from-table.ts';
import { type Action, ask, change, look, type ProductActions } from './work.ts';

/** Only other programs do this: they make what was ordered for a product. */
interface ProducerActions {
  /**
   * `ACTIONS` must satisfy this interface together with `ProductActions`, so leaving out an entry
   * or giving it another result type fails the type check. A claim results in the request itself,
   * not in a view of the product.
   */
  claim: Action<ProductionRequest>;
  /**
   * Progress has the same result type as a claim, and both are registered with 'editable'. Keep
   * the two alike when you change either of them.
   */
  progress: Action<ProductionRequest>;
  /**
   * Unlike the two above, a receipt results in the product's view, and it is registered with 'own'
   * instead of 'editable'.
   */
  receipt: Action<ProductView>;
}

/** What clients can do with a product. Each line says what is checked first, and whether the product's turn is needed. */
export const ACTIONS = {
  save: change(saveProduct),
  receipt: change(acceptReceipt, 'own'),
  oneclick_intake_recognize: recognizeOneclickIntake,
  oneclick_intake_confirm: change(confirmOneclickIntake),
  ...oneclickActions,
  request: change(openRequest),
  claim: change(claimRequest, 'editable'),
  progress: change(reportProgress, 'editable'),
  source_images_reclassify: change(reclassifyPhotos),
  sku_claims_import: change(importSkuClaims),
  sku_limits: change(confirmSkuLimits),
  sku_copy_preview: change(previewSkuCopy),
  sku_copy_replace: change(replaceSkuTexts),
  sku_copy_apply: change(applySkuCopy),
  sku_copy_candidates: look(proposeSkuCopy),
  category_rules: ask(readCategoryRules, keepCategoryRules),
  // Each suggestion is compared with the product as it is when the answer comes.
  attribute_ai_fill: ask(proposeAttributes, fillAttributes, 'editable'),
  attributes_save: change(saveAttributes),
  product_classification_recommend: ask(proposeCategories, keepCategories),
  product_classification_adopt: change(adoptCategory),
  benchmark_save: change(keepBenchmark),
  verify_store: ask(observeStore, takeObservation),
  matrix: change(previewMatrix),
  apply_matrix: change(applyMatrix),
  sku_produce: change(produceSkus),
  sku_confirm: change(confirmSkus),
  refresh_source: ask(readLiveTable, refreshSource),
  review: look(listIssues),
  image_workbench: workOnImages,
  style_profiles: look(listStyles, 'own'),
  style_profile_save: look(saveStyle, 'own'),
  source: ask(readRecords, takeRecord),
  titles: proposeTitles,
  title_select: change(selectTitle),
  plan_copy_skill: copySkill,
  plan_copy_status: copyStatus,
  plan_copy_bulk: change(copyBulk),
  confirm: change(confirmProduct),
  plan_copy_set: change(setCopy),
  plan_generate: generatePlan,
  plan_title_set: change(setTitle),
  plan_spec_names_set: change(setSpecNames),
  plan_sku_refresh: ask(readSpecRules, refreshSkuPlan),
  plan_policy_save: change(savePolicy),
  plan_readiness_check: ask(readStores, checkReadiness),
  plan_strategy: change(chooseStrategy),
  plan_adopt: change(adoptShownPlan),
  plan_continue: change(prepareModules),
  listing_prepare: change(prepareListing),
  listing_save: change(saveListing),
  image_prepare: change(orderImages),
} satisfies ProductActions & ProducerActions;

/** The action with the name that a client has sent, if there is one. */
export function findAction(name: string): Action<unknown> | undefined {
  // `ACTIONS` keeps its exact keys and result types because it is checked with `satisfies`. This
  // wider type lets any text serve as a key, at the price that callers get a result of type
  // `unknown`. It is the same object, not a copy.
  const actions: Record<string, Action<unknown>> = ACTIONS;
  // Only the table's own keys count. A plain lookup of 'toString' or 'constructor' would find what
  // every object inherits and return it as if it were an action. Names must match exactly: 'save'
  // finds its action, while 'Save' gives `undefined`, which the caller has to handle. Actions that
  // were spread in are own keys too, so they are found in the same way.
  return Object.hasOwn(actions, name) ? actions[name] : undefined;
}
