/** Why a request is refused. The user reads the message. */
export class Refusal extends Error {
  /** For callers over HTTP. */
  readonly status: number;
  /** For logs. Only the sidecar's refusals have one of their own. */
  readonly code: string;

  constructor(message: string, { status = 409, code = 'refused' } = {}) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export function refuse(message: string, status?: number): Refusal {
  return new Refusal(message, { status });
}
