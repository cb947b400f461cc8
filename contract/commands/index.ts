import { assistantCommands } from './assistant.ts';
import type { Command, Nothing, Sender } from './declare.ts';
import { draftsCommands } from './drafts.ts';
import { imagesCommands } from './images.ts';
import { marketingCommands } from './marketing.ts';
import { settingsCommands } from './settings.ts';
import { shellCommands } from './shell.ts';
import { sourcingCommands } from './sourcing.ts';
import { tasksCommands } from './tasks.ts';
import { workbenchCommands } from './workbench.ts';

export type { Command, Nothing, Payload, Sender, Server } from './declare.ts';

/** Every command of the program, declared once. What is not here does not exist for anyone. */
export const COMMANDS = {
  ...shellCommands,
  ...settingsCommands,
  ...draftsCommands,
  ...tasksCommands,
  ...workbenchCommands,
  ...imagesCommands,
  ...sourcingCommands,
  ...assistantCommands,
  ...marketingCommands,
} satisfies Record<string, Command<Sender, object>>;

type Commands = typeof COMMANDS;

export type CommandType = keyof Commands;
export type PageCommand = {
  [T in CommandType]: Commands[T]['sender'] extends 'host' ? never : T;
}[CommandType];

type Travels<T extends CommandType> = NonNullable<Commands[T]['travels']>;
export type PayloadOf<T extends CommandType> = Travels<T>['payload'];
export type ResultOf<T extends CommandType> = Travels<T>['result'];

/** The arguments behind a command's type: a payload, which may be left out when there is nothing to say. */
export type PayloadArguments<T extends CommandType> =
  PayloadOf<T> extends Nothing ? [payload?: Nothing] : [payload: PayloadOf<T>];

const types = Object.keys(COMMANDS) as CommandType[];

/** What the bridge lets through. */
export const PAGE_COMMANDS: readonly CommandType[] = types.filter(type => COMMANDS[type].sender !== 'host');

/** What the page is refused even when it gets past the bridge. */
export const HOST_ONLY_COMMANDS: readonly CommandType[] = types.filter(
  type => COMMANDS[type].sender === 'host',
);

/** What the router takes. An answer to a user-interface request is settled before the router looks here. */
export const ROUTER_COMMANDS: readonly CommandType[] = types.filter(type => type !== 'commander.ui_result');
