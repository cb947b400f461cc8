import { categoryCommands } from './categories.ts';
import { beginCommander, commanderCommands } from './commander.ts';
import { halfCommits } from './drafts/commits.ts';
import { draftsCommands } from './drafts/index.ts';
import { removeLeftovers } from './leftovers.ts';
import { loginCommands } from './logins.ts';
import { beginRuns, runsCommands } from './runs.ts';
import { beginSettings, settingsCommands } from './settings.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { beginStores, storesCommands } from './stores.ts';
import { systemCommands } from './system.ts';
import { beginBatches } from './tasks/batches.ts';
import { tasksCommands } from './tasks/index.ts';
import { beginSchedules } from './tasks/schedules.ts';
import { templateCommands } from './template.ts';

/** Everything that the sidecar answers, family by family. */
export const COMMANDS: Answers = {
  ...systemCommands,
  ...settingsCommands,
  ...categoryCommands,
  ...templateCommands,
  ...storesCommands,
  ...loginCommands,
  ...runsCommands,
  ...draftsCommands,
  ...tasksCommands,
  ...commanderCommands,
};

/** Commands that can stop half-way, and what they have done by then. */
export const FIRST_HALVES: Answers = halfCommits;

/** What the families put in order before the first command. */
export const BEGINNINGS: ((sidecar: Sidecar) => void | Promise<void>)[] = [
  beginSettings,
  beginStores,
  beginRuns,
  beginBatches,
  beginSchedules,
  beginCommander,
  removeLeftovers,
];
