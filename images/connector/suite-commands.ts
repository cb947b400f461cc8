import type { AnswersOf } from '../../contract/commands/index.ts';
import type { ImageConnector } from './index.ts';

/** What the seller does with the planned images of a listing, while a service makes them. */
export const suiteCommands = {
  'sop.image_plan': (wish, { suites }) => suites.plan(wish),
  'sop.image_run': (wish, { suites }) => suites.run(wish),
  'sop.image_status': (question, { suites }) => suites.status(question),
  'sop.image_pause': ({ plan_id }, { suites }) => suites.pause(plan_id),
  'sop.image_accept': (wish, { suites }) => suites.accept(wish),
  'sop.image_reference_check': ({ plan_id }, { suites }) => suites.checkReferences(plan_id),
  'sop.image_settle': (wish, { suites }) => suites.settle(wish),
  'sop.image_auxiliary_label': (wish, { suites }) => suites.label(wish),
  'sop.image_auxiliary_label_review': ({ plan_id }, { suites }) => suites.reviewLabels(plan_id),
  'sop.image_recovery_export': (wish, { suites }) => suites.exportRecovery(wish),
  'sop.image_recover_response': (wish, { suites }) => suites.recoverResponse(wish),
  'sop.image_license_registry': (_, { suites }) => suites.rights.list(),
  'sop.image_license_save': (snapshot, { suites }) => suites.rights.save(snapshot),
  'sop.image_plan_reference_rights_confirm': (wish, { suites }) => suites.confirmRights(wish),
} satisfies Partial<AnswersOf<'host', { suites: ImageConnector }>>;
