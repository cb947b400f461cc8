import { page } from './declare.ts';

/** A product's plan, from its first proposal to its adoption. */
export const planCommands = {
  'sop.preparation_plan_strategy': page.toHost(),
  'sop.preparation_plan_generate': page.toHost(),
  'sop.preparation_plan_adopt': page.toHost(),
  'sop.preparation_plan_continue': page.toHost(),
  'sop.preparation_plan_readiness_check': page.toHost(),
  'sop.preparation_plan_title_set': page.toHost(),
  'sop.preparation_plan_spec_names_set': page.toHost(),
  'sop.preparation_plan_sku_refresh': page.toHost(),
  'sop.preparation_plan_policy_save': page.toHost(),
  'sop.preparation_plan_copy_set': page.toHost(),
  'sop.preparation_plan_copy_skill': page.toHost(),
  'sop.preparation_plan_copy_bulk': page.toHost(),
  'sop.preparation_plan_copy_status': page.toHost(),
};
