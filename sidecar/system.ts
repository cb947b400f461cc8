import type { MaintenanceRecord } from '../contract/updates.ts';
import { timestamp } from './clock.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const systemCommands = {
  'system.ping': answerPing,
  'system.selfcheck': checkItself,
  'system.update_status': maintenance,
  'system.finish_update': maintenance,
} satisfies Answers;

function answerPing(_: object, sidecar: Sidecar) {
  return { ok_at: timestamp(sidecar) };
}

function checkItself(_: object, sidecar: Sidecar) {
  sidecar.records.verify();
  return { ok_at: timestamp(sidecar) };
}

/** An update changes nothing that would have to be put in order first. */
function maintenance(): MaintenanceRecord {
  return { maintenance: false };
}
