import { openProgram } from './program.ts';

// Runs the program in a process of its own, and carries out the commands that the process behind it sends.
const { router } = await openProgram(process.argv[2]);
process.on('message', async ({ id, type, payload }: { id: number; type: 'system.ping'; payload: never }) => {
  const answer = await router.invoke(type, payload).then(
    result => ({ result }),
    (error: Error) => ({ error: error.message }),
  );
  process.send?.({ id, ...answer });
});
process.send?.('ready');
