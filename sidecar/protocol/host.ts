const INTERVAL = 1000;

/** Tells when the process that started this one is gone. Its end of the pipe may outlive it in another child. */
export function watchHost(id: number, gone: () => void): void {
  const timer = setInterval(() => {
    if (!isRunning(id)) gone();
  }, INTERVAL);
  timer.unref();
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch (error) {
    // Another user's process may not be signalled, but it is there.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
