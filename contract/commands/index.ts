import { assistantCommands } from './assistant.ts';
import type { Command, Nothing, Server } from './declare.ts';
import { draftsCommands } from './drafts.ts';
import { imageChannelsCommands } from './image-channels.ts';
import { imagePlansCommands } from './image-plans.ts';
import { imageProductionCommands } from './image-production.ts';
import { listingJobsCommands } from './listing-jobs.ts';
import { marketingCommands } from './marketing.ts';
import { oneClickImagesCommands } from './one-click-images.ts';
import { planCommands } from './plan.ts';
import { preparationCommands } from './preparation.ts';
import { productPagesCommands } from './product-pages.ts';
import { settingsCommands } from './settings.ts';
import { shellCommands } from './shell.ts';
import { sourcesCommands } from './sources.ts';
import { sourcingCommands } from './sourcing.ts';
import { tasksCommands } from './tasks.ts';

export type { Command, Nothing, Payload, Sender, Server } from './declare.ts';

/** Every command of the program, declared once. What is not here does not exist for anyone. */
export const COMMANDS = {
  ...shellCommands,
  ...settingsCommands,
  ...draftsCommands,
  ...tasksCommands,
  ...listingJobsCommands,
  ...preparationCommands,
  ...planCommands,
  ...sourcesCommands,
  ...imagePlansCommands,
  ...imageChannelsCommands,
  ...imageProductionCommands,
  ...oneClickImagesCommands,
  ...productPagesCommands,
  ...sourcingCommands,
  ...assistantCommands,
  ...marketingCommands,
} satisfies Record<string, Command>;

type Commands = typeof COMMANDS;

export type CommandType = keyof Commands;
export type PageCommand = {
  [T in CommandType]: Commands[T]['sender'] extends 'host' ? never : T;
}[CommandType];
export type CommandsTo<S extends Server> = {
  [T in CommandType]: Commands[T]['server'] extends S ? T : never;
}[CommandType];

type Travels<T extends CommandType> = NonNullable<Commands[T]['travels']>;
export type PayloadOf<T extends CommandType> = Travels<T>['payload'];
export type ResultOf<T extends CommandType> = Travels<T>['result'];

/** The arguments behind a command's type: a payload, which may be left out when there is nothing to say. */
export type PayloadArguments<T extends CommandType> =
  PayloadOf<T> extends Nothing ? [payload?: Nothing] : [payload: PayloadOf<T>];

/**
 * What a server must answer: a function for each of its commands. `Surroundings` is what the functions work with. The
 * payload's type is a promise of honest senders: a function checks the fields that it relies on.
 */
export type AnswersOf<S extends Server, Surroundings> = {
  [T in CommandsTo<S>]: (
    payload: PayloadOf<T>,
    surroundings: Surroundings,
  ) => ResultOf<T> | Promise<ResultOf<T>>;
};

const types = Object.keys(COMMANDS) as CommandType[];

/** What the bridge lets through. */
export const PAGE_COMMANDS: readonly CommandType[] = types.filter(type => COMMANDS[type].sender !== 'host');

export function isCommand(type: string): type is CommandType {
  return Object.hasOwn(COMMANDS, type);
}
