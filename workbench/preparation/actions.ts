import { confirmOneclickIntake, recognizeOneclickIntake } from './oneclick-intake/index.ts';
import { acceptReceipt } from './receipts/index.ts';
import { claimRequest, openRequest, reportProgress } from './requests.ts';
import { saveProduct } from './save/index.ts';
import { type Action, change } from './work.ts';

/** What clients can do with a product. Each line says what is checked first, and whether the product's turn is needed. */
export const ACTIONS: Record<string, Action> = {
  save: change(saveProduct),
  receipt: change(acceptReceipt, 'own'),
  oneclick_intake_recognize: recognizeOneclickIntake,
  oneclick_intake_confirm: change(confirmOneclickIntake),
  request: change(openRequest),
  claim: change(claimRequest, 'editable'),
  progress: change(reportProgress, 'editable'),
};
