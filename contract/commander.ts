import type { Palette } from './appearance.ts';
import type { PageKey } from './pages.ts';

/** What the task commander does for the seller, step by step, once the seller has confirmed it. */
export interface CommanderTask {
  id: string;
  revision: number;
  /** Of the title, the time and the steps. It proves that the commander carries out what the seller confirmed. */
  digest: string;
  title: string;
  state: CommanderTaskState;
  summary: string;
  /** Local time, or empty for at once. */
  run_at: string;
  validation: { ok: boolean; errors: string[] };
  context: { groups: Record<string, CommanderGroup> };
  steps: CommanderStep[];
  questions: unknown[];
  message: string;
}

/** What a new task says. */
export type TaskProposal = Pick<
  CommanderTask,
  'title' | 'summary' | 'run_at' | 'context' | 'steps' | 'questions'
>;

export type CommanderTaskState =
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

export type CommanderTaskAction = 'confirm' | 'execute' | 'revise' | 'pause' | 'resume' | 'stop';

/** What the seller may do with a task in each state. */
export const TASK_ACTIONS: Readonly<Record<CommanderTaskState, readonly CommanderTaskAction[]>> = {
  draft: ['confirm', 'revise', 'stop'],
  confirmed: ['execute', 'revise', 'stop'],
  scheduled: ['pause', 'stop'],
  running: ['pause', 'stop'],
  paused: ['resume', 'stop'],
  stopping: ['stop'],
  updating: [],
  completed: [],
  failed: ['resume', 'stop'],
  uncertain: ['stop'],
  missed: ['revise', 'stop'],
  cancelled: ['revise'],
};

export interface CommanderGroup {
  title: string;
  operations: { action: string; before: unknown; payload: unknown }[];
}

export interface CommanderStep {
  id: string;
  action: string;
  title: string;
  /** `pending`, or one of the states of tasks. */
  state: string;
  purpose: string;
  args: Record<string, unknown>;
  error: string;
  explanation: string;
  message: string;
  result: unknown;
  observed: unknown;
}

/** Names a task as the seller saw it. A command for a task that has changed since then is refused. */
export interface ShownCommanderTask {
  id: string;
  revision: number;
  digest: string;
}

export interface CommanderTaskControl extends ShownCommanderTask {
  action: 'pause' | 'resume' | 'stop';
}

/** A task as the seller has edited it. */
export interface CommanderTaskChange
  extends ShownCommanderTask,
    Pick<CommanderTask, 'title' | 'run_at' | 'questions'> {
  steps: Pick<CommanderStep, 'id' | 'action' | 'args' | 'purpose'>[];
}

/** What the steps may do on the desktop. */
const DESKTOP_ACTIONS = [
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

/** The pages that a step can open. */
export const STEP_PAGES: readonly PageKey[] = [
  'home',
  'stores',
  'builder',
  'tasks',
  'materials',
  'runs',
  'marketing',
  'agent',
  'commander',
  'settings',
  'version',
];

/** The colours that a step can choose. */
export const STEP_PALETTES: readonly Palette[] = ['blue', 'teal', 'business'];

/** With this the sidecar asks the desktop to carry out a step. */
export interface DesktopActionMessage {
  type: 'commander.desktop_action';
  /** Names this step. */
  token: string;
  action: string;
  args?: Record<string, unknown> | null;
  task_id: string;
}

/** With this the desktop asks the screens for a step that only they can carry out. */
export interface CommanderUiRequest {
  type: 'commander.ui_request';
  token: string;
  action: string;
  args: Record<string, unknown>;
  task_id?: string;
}

/** What became of a step on the desktop. */
export type DesktopResult = { token: string } & ({ result: unknown } | { error: string });
