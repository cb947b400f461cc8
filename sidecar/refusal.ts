import { REVISION_CONFLICT } from '../contract/recognized-messages.ts';
import { Refusal } from '../platform/refusal.ts';

export function refuse(message: string, code: string): Refusal {
  return new Refusal(message, { code });
}

export function unknownCommand(type: string): Refusal {
  return refuse(`不支持的命令：${type}`, 'unknown_command');
}

export function notFound(): Refusal {
  return refuse('记录不存在', 'not_found');
}

/** The record has changed since the sender read it. */
export function revisionConflict(): Refusal {
  return refuse(REVISION_CONFLICT, 'revision_conflict');
}

/** A request comes a second time under the same id, but asks for something else. */
export function requestConflict(): Refusal {
  return refuse('同一请求编号的内容已变化', 'request_conflict');
}
