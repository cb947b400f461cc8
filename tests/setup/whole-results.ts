// A failed test can leave something open that keeps its process alive, so tests run with `--test-force-exit`. By itself, that
// also cuts off results that are still on their way through a pipe, and nobody notices. So each is written before the process
// goes on.
const { _handle: pipe } = process.stdout as { _handle?: { setBlocking?(isBlocking: boolean): void } };
pipe?.setBlocking?.(true);
