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
