/** Who may send a command: the page, the host's own modules, or both. */
export type Sender = 'page' | 'host' | 'both';

/**
 * Who answers a command: a function of the host, the sidecar, or both. With `both`, the function of the host answers.
 * For a part of the work, it sends the command on to the sidecar.
 */
export type Server = 'host' | 'sidecar' | 'both';

export type Payload = Record<string, unknown>;

/** The payload of a command that needs none. */
export type Nothing = Record<string, never>;

export interface Command<
  From extends Sender = Sender,
  To extends Server = Server,
  P extends object = object,
  R = unknown,
> {
  readonly sender: From;
  readonly server: To;
  /** Never set. It tells the type checker what is sent with the command and what is answered. */
  readonly types?: { payload: P; result: R };
}

/** Declares a command that the page sends. */
export const page = from('page');
/** Declares a command that only the host's own modules send. */
export const host = from('host');
/** Declares a command that both the page and the host's own modules send. */
export const both = from('both');

function from<From extends Sender>(sender: From) {
  const to =
    <To extends Server>(server: To) =>
    <P extends object = Payload, R = unknown>(): Command<From, To, P, R> => ({ sender, server });
  return { toHost: to('host'), toSidecar: to('sidecar'), toBoth: to('both') };
}
