const CHECK_INTERVAL_MS = 1000;

/**
 * Calls `onEnd` when the process that started this one has ended. The end of the input doesn't always tell: another
 * child of the host may still hold the pipe open.
 */
export function watchHost(id: number, onEnd: () => void): void {
  const timer = setInterval(() => {
    if (!isRunning(id)) onEnd();
  }, CHECK_INTERVAL_MS);
  timer.unref();
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch (error) {
    // The process exists, but belongs to another user.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
