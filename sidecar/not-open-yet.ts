/** The commands that have no function in the sidecar yet. When one is removed here, the type checker asks for its function. */
export type CommandsNotOpenYet = 'commander.catalog' | 'commander.speech.get' | 'commander.transcribe';
