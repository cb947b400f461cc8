import type { materialsCommands } from '../contract/commands/materials.ts';

/** The commands that have no function in the sidecar yet. When a line is removed, the type checker names them. */
export type CommandsNotOpenYet =
  keyof typeof materialsCommands | 'commander.catalog' | 'commander.speech.get' | 'commander.transcribe';
