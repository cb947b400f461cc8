/** What a failure says, whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The same with the way there, for a log. */
export function traceOf(error: unknown): string {
  return (error instanceof Error && error.stack) || messageOf(error);
}
