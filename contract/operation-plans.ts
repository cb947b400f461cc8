/** Steps that the task commander takes for the seller, once they were confirmed. */
export interface OperationPlan {
  id: string;
  revision: number;
  /** Of the title, the time and the steps: what was confirmed is what is carried out. */
  digest: string;
  title: string;
  state: OperationPlanState;
  summary: string;
  /** Local time, or empty for at once. */
  run_at: string;
  validation: { ok: boolean; errors: string[] };
  context: { groups: Record<string, OperationGroup> };
  steps: OperationStep[];
  questions: unknown[];
  message: string;
}

export type OperationPlanState =
  | 'draft'
  | 'confirmed'
  | 'scheduled'
  | 'running'
  | 'paused'
  | 'stopping'
  | 'updating'
  | 'completed'
  | 'failed'
  | 'uncertain'
  | 'missed'
  | 'cancelled';

export interface OperationGroup {
  title: string;
  operations: { action: string; before: unknown; payload: unknown }[];
}

export interface OperationStep {
  id: string;
  action: string;
  title: string;
  state: string;
  purpose: string;
  args: Record<string, unknown>;
  error: string;
  explanation: string;
  message: string;
  result: unknown;
  observed: unknown;
}

/** Names a plan as it was shown: one that has changed since is left alone. */
export interface OperationPlanVersion {
  id: string;
  revision: number;
  digest: string;
}

export interface OperationPlanControl extends OperationPlanVersion {
  action: 'pause' | 'resume' | 'stop';
}

/** What the seller made of a plan. */
export interface OperationPlanChange
  extends OperationPlanVersion,
    Pick<OperationPlan, 'title' | 'run_at' | 'questions'> {
  steps: Pick<OperationStep, 'id' | 'action' | 'args' | 'purpose'>[];
}

/** What a plan's steps may do on the desktop. */
export const DESKTOP_ACTIONS = [
  'app.info',
  'builder.pick_images',
  'settings.credentials',
  'appearance.set',
  'page.open',
  'updates.status',
  'updates.check',
  'updates.download',
  'updates.install',
] as const;
export type DesktopAction = (typeof DESKTOP_ACTIONS)[number];

export function isDesktopAction(action: string): action is DesktopAction {
  return (DESKTOP_ACTIONS as readonly string[]).includes(action);
}

/** What the sidecar says when a step has come to the desktop. */
export interface DesktopActionMessage {
  type: 'commander.desktop_action';
  /** Names this step. */
  token: string;
  action: string;
  args?: Record<string, unknown> | null;
  /** The plan that the step belongs to. */
  task_id: string;
}

/** What became of a step on the desktop. */
export type DesktopResult = { token: string } & ({ result: unknown } | { error: string });
