import type { assistantCommands } from '../contract/commands/assistant.ts';
import type { marketingCommands } from '../contract/commands/marketing.ts';
import type { materialsCommands } from '../contract/commands/materials.ts';
import type { sourcing1688Commands } from '../contract/commands/sourcing-1688.ts';

/** The commands that have no function in the sidecar yet. When a line is removed, the type checker names them. */
export type CommandsNotOpenYet =
  | Exclude<keyof typeof assistantCommands, 'agent.records'>
  | keyof typeof marketingCommands
  | keyof typeof materialsCommands
  | keyof typeof sourcing1688Commands
  | 'builder.category_recommend'
  | 'commander.catalog'
  | 'commander.speech.get'
  | 'commander.transcribe'
  | 'internal.image_provider.resolve'
  | 'tasks.multi_link';
