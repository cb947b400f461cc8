import { both, host, page } from './declare.ts';

/** The assistant, its work, and the operation plans that drive the desktop. */
export const assistantCommands = {
  'agent.status': page('sidecar'),
  'agent.sessions.list': page('sidecar'),
  'agent.sessions.create': page('sidecar'),
  'agent.sessions.select': page('sidecar'),
  'agent.history': page('sidecar'),
  'agent.chat': page('sidecar'),
  'agent.records': page('sidecar'),
  'agent.work.list': page('sidecar'),
  'agent.work.execute': page('sidecar'),
  'agent.work.cancel': page('sidecar'),
  'agent.resume': page('sidecar'),
  'commander.list': page('sidecar'),
  'commander.get': both('sidecar'),
  'commander.confirm': page('sidecar'),
  'commander.execute': page('sidecar'),
  'commander.control': page('sidecar'),
  'commander.revise': page('sidecar'),
  'commander.catalog': page('sidecar'),
  'commander.speech.get': page('sidecar'),
  'commander.transcribe': page('sidecar'),
  'commander.ui_result': page('host'),
  'commander.desktop_result': host('sidecar'),
  'commander.install_reconcile': host('sidecar'),
};
