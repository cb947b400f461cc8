import type { assistantCommands } from '../contract/commands/assistant.ts';
import type { marketingCommands } from '../contract/commands/marketing.ts';
import type { materialsCommands } from '../contract/commands/materials.ts';

/** The commands that have no function in the sidecar yet. When a line is removed, the type checker names them. */
export type CommandsNotOpenYet =
  | Exclude<keyof typeof assistantCommands, 'agent.records'>
  | keyof typeof marketingCommands
  | keyof typeof materialsCommands
  | 'commander.catalog'
  | 'commander.speech.get'
  | 'commander.transcribe';
