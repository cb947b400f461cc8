import {
  fillAttributes,
  keepCategoryRules,
  proposeAttributes,
  readCategoryRules,
} from './category-attributes.ts';
import { acceptReceipt } from './receipts/index.ts';
import { claimRequest, openRequest, reportProgress } from './requests.ts';
import { saveProduct } from './save/index.ts';
import { observeStore, takeObservation } from './store-check.ts';
import { type Action, ask, change } from './work.ts';

/** What clients can do with a product. Each line says what is checked first, and whether the product's turn is needed. */
export const ACTIONS: Record<string, Action> = {
  save: change(saveProduct),
  receipt: change(acceptReceipt, 'own'),
  request: change(openRequest),
  claim: change(claimRequest, 'editable'),
  progress: change(reportProgress, 'editable'),
  category_rules: ask(readCategoryRules, keepCategoryRules),
  attribute_ai_fill: ask(proposeAttributes, fillAttributes),
  verify_store: ask(observeStore, takeObservation),
};
