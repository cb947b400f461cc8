import { REVISION_CONFLICT } from '../contract/phrases.ts';

/** A command that is turned down. The message is what the user reads, the code is for logs. */
export class Refusal extends Error {
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

export function unknownCommand(type: string): Refusal {
  return new Refusal(`不支持的命令：${type}`, 'unknown_command');
}

export function notFound(): Refusal {
  return new Refusal('记录不存在', 'not_found');
}

/** Somebody else has changed the record since the sender read it. */
export function revisionConflict(): Refusal {
  return new Refusal(REVISION_CONFLICT, 'revision_conflict');
}

/** A request that was already carried out comes again, and asks for something else. */
export function requestConflict(): Refusal {
  return new Refusal('同一请求编号的内容已变化', 'request_conflict');
}
