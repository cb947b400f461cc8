import { assistantCommands } from './assistant.ts';
import { commanderCommands } from './commander.ts';
import type { Command, Nothing } from './declare.ts';
import { draftsCommands } from './drafts.ts';
import { imageConnectorCommands } from './image-connector.ts';
import { imagePlansCommands } from './image-plans.ts';
import { imageProvidersCommands } from './image-providers.ts';
import { listingJobsCommands } from './listing-jobs.ts';
import { marketingCommands } from './marketing.ts';
import { materialsCommands } from './materials.ts';
import { oneClickImagesCommands } from './one-click-images.ts';
import { planCommands } from './plan.ts';
import { preparationCommands } from './preparation.ts';
import { runsCommands } from './runs.ts';
import { settingsCommands } from './settings.ts';
import { shellCommands } from './shell.ts';
import { sourcesCommands } from './sources.ts';
import { sourcing1688Commands } from './sourcing-1688.ts';
import { storesCommands } from './stores.ts';
import { tasksCommands } from './tasks.ts';

export type { Command, Nothing, Payload } from './declare.ts';

/** Every command of the program, declared once. A command that isn't here is refused. */
export const COMMANDS = {
  ...shellCommands,
  ...settingsCommands,
  ...storesCommands,
  ...draftsCommands,
  ...tasksCommands,
  ...runsCommands,
  ...listingJobsCommands,
  ...preparationCommands,
  ...planCommands,
  ...sourcesCommands,
  ...imagePlansCommands,
  ...imageProvidersCommands,
  ...imageConnectorCommands,
  ...oneClickImagesCommands,
  ...sourcing1688Commands,
  ...assistantCommands,
  ...commanderCommands,
  ...marketingCommands,
  ...materialsCommands,
} satisfies Record<string, Command>;

type Commands = typeof COMMANDS;

export type CommandType = keyof Commands;
export type PageCommand = {
  [T in CommandType]: Commands[T]['sender'] extends 'host' ? never : T;
}[CommandType];
/** The commands that the host, or the sidecar, must have a function for. */
export type CommandsTo<S extends 'host' | 'sidecar'> = {
  [T in CommandType]: Commands[T]['server'] extends S | 'both' ? T : never;
}[CommandType];

type TypesOf<T extends CommandType> = NonNullable<Commands[T]['types']>;
export type PayloadOf<T extends CommandType> = TypesOf<T>['payload'];
export type ResultOf<T extends CommandType> = TypesOf<T>['result'];

/** The arguments after a command's type: its payload. A command that needs none may be sent without it. */
export type PayloadArguments<T extends CommandType> =
  PayloadOf<T> extends Nothing ? [payload?: Nothing] : [payload: PayloadOf<T>];

/** Sends a command from one of the host's own modules, and waits for its answer. */
export type Invoke = <T extends CommandType>(
  type: T,
  ...payload: PayloadArguments<T>
) => Promise<ResultOf<T>>;

/**
 * A function for each command that the host, or the sidecar, must answer. `Surroundings` is what the functions work with.
 * A sender can break the payload's type, so each function checks the fields that it relies on.
 */
export type AnswersOf<S extends 'host' | 'sidecar', Surroundings> = {
  [T in CommandsTo<S>]: (
    payload: PayloadOf<T>,
    surroundings: Surroundings,
  ) => ResultOf<T> | Promise<ResultOf<T>>;
};

const types = Object.keys(COMMANDS) as CommandType[];

/** The commands that a page may send. Those that none sends yet come last in their tables. */
export const PAGE_COMMANDS: readonly CommandType[] = types.filter(type => COMMANDS[type].sender !== 'host');

export function isCommand(type: string): type is CommandType {
  return Object.hasOwn(COMMANDS, type);
}
