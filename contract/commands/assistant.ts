import type {
  DesktopResult,
  OperationPlan,
  OperationPlanChange,
  OperationPlanControl,
  OperationPlanVersion,
} from '../operation-plans.ts';
import { both, host, type Nothing, page } from './declare.ts';

interface UiAnswer {
  token: string;
  result?: unknown;
  error?: string;
}

/** The assistant, its work, and the operation plans that drive the desktop. */
export const assistantCommands = {
  'agent.status': page.toSidecar(),
  'agent.sessions.list': page.toSidecar(),
  'agent.sessions.create': page.toSidecar(),
  'agent.sessions.select': page.toSidecar(),
  'agent.history': page.toSidecar(),
  'agent.chat': page.toSidecar(),
  'agent.records': page.toSidecar(),
  'agent.work.list': page.toSidecar(),
  'agent.work.execute': page.toSidecar(),
  'agent.work.cancel': page.toSidecar(),
  'agent.resume': page.toSidecar(),
  'commander.list': page.toSidecar<Nothing, OperationPlan[]>(),
  'commander.get': both.toSidecar<{ id: string }, OperationPlan>(),
  'commander.confirm': page.toSidecar<OperationPlanVersion, unknown>(),
  'commander.execute': page.toSidecar<OperationPlanVersion, unknown>(),
  'commander.control': page.toSidecar<OperationPlanControl, unknown>(),
  'commander.revise': page.toSidecar<OperationPlanChange, unknown>(),
  'commander.catalog': page.toSidecar(),
  'commander.speech.get': page.toSidecar(),
  'commander.transcribe': page.toSidecar(),
  'commander.ui_result': page.toHost<UiAnswer, { received: true }>(),
  'commander.desktop_result': host.toSidecar<DesktopResult, unknown>(),
  'commander.install_reconcile': host.toSidecar<{ version: string }, unknown>(),
};
