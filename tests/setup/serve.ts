import type { Invoke } from '../../contract/commands/index.ts';

/** Carries out the commands that the process behind this one sends. */
export function serve(invoke: Invoke): void {
  process.on(
    'message',
    async ({ id, type, payload }: { id?: number; type: 'system.ping'; payload: never }) => {
      if (id === undefined) return;
      const answer = await invoke(type, payload).then(
        result => ({ result }),
        (error: Error) => ({ error: error.message }),
      );
      process.send?.({ id, ...answer });
    },
  );
  process.send?.('ready');
}
