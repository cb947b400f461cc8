import { Socket } from 'node:net';

// A failed test can leave something open that keeps its process alive, so tests run with `--test-force-exit`. By itself, that
// also cuts off results that are still on their way through a pipe, and nobody notices. So each is written before the process
// goes on. Node has no public way to ask for that: should this one go, all tests fail.
if (process.stdout instanceof Socket) {
  const { _handle: pipe } = process.stdout as unknown as {
    _handle: { setBlocking(isBlocking: boolean): void };
  };
  pipe.setBlocking(true);
}
