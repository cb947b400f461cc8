import { imageConnectorCommands } from '../contract/commands/image-connector.ts';
import { imagePlansCommands } from '../contract/commands/image-plans.ts';
import type { Command } from '../contract/commands/index.ts';
import { preparationCommands } from '../contract/commands/preparation.ts';
import { NOT_OPEN_YET } from '../contract/phrases.ts';
import { Refusal } from '../platform/refusal.ts';

const CODE = 'not_open_yet';

/** The commands of subsystems that the program doesn't have yet. Each answers that its feature isn't open yet. */
export const commandsNotOpenYet = {
  ...refuseAll(preparationCommands, '商品方案'),
  ...refuseAll(imagePlansCommands, '图片方案'),
  ...refuseAll(imageConnectorCommands, '整套AI图片'),
};

type HostCommandsOf<Table> = {
  [T in keyof Table]: Table[T] extends { server: 'sidecar' } ? never : T;
}[keyof Table];

/** Refuses all commands of a table that the host has to answer. */
function refuseAll<Table extends Record<string, Command>>(
  table: Table,
  feature: string,
): Record<HostCommandsOf<Table>, () => Promise<never>> {
  const types = Object.keys(table).filter(type => table[type]?.server !== 'sidecar');
  const answers = types.map(type => [type, () => unavailable(feature)]);
  return Object.fromEntries(answers);
}

async function unavailable(feature: string): Promise<never> {
  throw new Refusal(`${feature}${NOT_OPEN_YET}`, { status: 503, code: CODE });
}
