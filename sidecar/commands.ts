import type { AnswersOf } from '../contract/commands/index.ts';
import { assistantCommands, prepareAssistant } from './assistant/index.ts';
import { categoryCommands } from './categories.ts';
import { commanderCommands, prepareCommander } from './commander.ts';
import { halfCommits } from './drafts/draft-becomes-product.ts';
import { draftsCommands } from './drafts/index.ts';
import { templateCommands } from './feishu-template.ts';
import { imageReviewCommands } from './image-reviews.ts';
import { loginCommands } from './logins.ts';
import { marketingCommands, prepareMarketing } from './marketing/index.ts';
import { materialsCommands, prepareMaterials } from './materials.ts';
import type { CommandsNotOpenYet } from './not-open-yet.ts';
import { sourcingCommands } from './offers/index.ts';
import { intakeCommands } from './photo-recognition.ts';
import { productTemplateCommands } from './product-template/index.ts';
import { prepareRounds, prepareStarts, roundsCommands } from './rounds/index.ts';
import { prepareRuns, runsCommands } from './runs.ts';
import { prepareSettings, settingsCommands } from './settings.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { sourcesCommands } from './source-tables.ts';
import { prepareStores, storesCommands } from './stores.ts';
import { systemCommands } from './system.ts';
import { prepareBatches } from './tasks/batches.ts';
import { tasksCommands } from './tasks/index.ts';
import { prepareSchedules } from './tasks/schedules.ts';
import { removeUnusedFiles } from './unused-files.ts';

/** The function for each command that the sidecar answers. A missing or wrong one is a type error here. */
export const COMMANDS: Omit<AnswersOf<'sidecar', Sidecar>, CommandsNotOpenYet> = {
  ...systemCommands,
  ...settingsCommands,
  ...categoryCommands,
  ...templateCommands,
  ...storesCommands,
  ...loginCommands,
  ...runsCommands,
  ...draftsCommands,
  ...sourcesCommands,
  ...intakeCommands,
  ...imageReviewCommands,
  ...productTemplateCommands,
  ...sourcingCommands,
  ...tasksCommands,
  ...roundsCommands,
  ...commanderCommands,
  ...assistantCommands,
  ...marketingCommands,
  ...materialsCommands,
};

/** The first half of each command that can stop half-way. */
export const FIRST_HALVES: Answers = halfCommits;

/** What has to be done before the first command. */
export const STARTUP_STEPS: ((sidecar: Sidecar) => void | Promise<void>)[] = [
  prepareSettings,
  prepareStores,
  prepareRuns,
  prepareBatches,
  prepareSchedules,
  prepareStarts,
  prepareCommander,
  prepareAssistant,
  prepareMarketing,
  prepareMaterials,
  prepareRounds,
  removeUnusedFiles,
];
