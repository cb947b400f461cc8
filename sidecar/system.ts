/*
 * Answers the commands about the sidecar itself: a ping, a check of its records, and two
 * maintenance commands that share one fixed answer.
 */
import type { MaintenanceRecord } from '../contract/updates.ts';
import { timestamp } from './clock.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const systemCommands = {
  'system.ping': answerPing,
  'system.selfcheck': checkRecords,
  'system.update_status': maintenance,
  'system.finish_update': maintenance,
} satisfies Answers;

function answerPing(_: object, sidecar: Sidecar) {
  return { ok_at: timestamp(sidecar) };
}

function checkRecords(_: object, sidecar: Sidecar) {
  // This comes first, so that no time is returned when it throws.
  sidecar.records.verify();
  return { ok_at: timestamp(sidecar) };
}

/** This sidecar needs no maintenance after an update. */
function maintenance(): MaintenanceRecord {
  return { maintenance: false };
}
