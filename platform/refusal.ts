/** Why a request is turned down. The message is what the user reads, the status is for callers over HTTP. */
export class Refusal extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export function refuse(message: string, status = 409): Refusal {
  return new Refusal(message, status);
}
