/** Gives up waiting for an answer after so many milliseconds. Whether the work was done then is not known. */
export async function within<T>(ms: number, answer: Promise<T>, tooLate = TOO_LATE): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(tooLate)), ms);
  try {
    return await Promise.race([answer, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

const TOO_LATE = '助手服务没有回应，请稍后重试';

/** How long a read or a save on this machine may take before it counts as lost. */
export const ANSWER_MS = 30_000;
/** The same for a step that goes beyond this machine. */
export const STEP_MS = 120_000;
