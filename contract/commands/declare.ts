/** Who may send a command: the page through the bridge, the host's own modules, or either. */
export type Sender = 'page' | 'host' | 'both';

/** Who answers a command: a row of the host's router, or the sidecar behind it. */
export type Server = 'host' | 'sidecar';

export type Payload = Record<string, unknown>;

/** A command that carries nothing. */
export type Nothing = Record<string, never>;

export interface Command<S extends Sender = Sender, P extends object = Payload, R = unknown> {
  readonly sender: S;
  readonly server: Server;
  /** Only for the type checker: what travels with the command and what comes back. */
  readonly travels?: { payload: P; result: R };
}

export function page<P extends object = Payload, R = unknown>(server: Server): Command<'page', P, R> {
  return { sender: 'page', server };
}

export function host<P extends object = Payload, R = unknown>(server: Server): Command<'host', P, R> {
  return { sender: 'host', server };
}

export function both<P extends object = Payload, R = unknown>(server: Server): Command<'both', P, R> {
  return { sender: 'both', server };
}
