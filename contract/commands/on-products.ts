import { COMMANDS, type CommandType, type PayloadOf, type ResultOf } from './index.ts';

const PREFIX = 'sop.preparation_';
/** These have no product yet, or files that only the host can name. */
const OTHERS = ['create', 'intake_recognize', 'attach'] as const;

type NameOf<T extends CommandType> = T extends `sop.preparation_${infer Name}` ? Name : never;
type KeyOf<P> = P extends unknown ? keyof P : never;
type Without<P> = P extends unknown ? Omit<P, 'id'> : never;

/** What clients can do with a product: `save` is the command `sop.preparation_save`. */
export type ProductAction = Exclude<NameOf<CommandType>, (typeof OTHERS)[number]>;
export type ProductCommand<A extends ProductAction = ProductAction> = `sop.preparation_${A}`;
/** What is sent with an action, beside the id of the product. */
export type ContentOf<A extends ProductAction> = Without<PayloadOf<ProductCommand<A>>>;
/** The same as it reaches the action: a client can send anything. */
export type Sent<A extends ProductAction> = { [K in KeyOf<ContentOf<A>>]?: unknown };
export type AnswerTo<A extends ProductAction> = ResultOf<ProductCommand<A>>;

export const PRODUCT_ACTIONS = (Object.keys(COMMANDS) as CommandType[])
  .filter(type => type.startsWith(PREFIX))
  .map(type => type.slice(PREFIX.length))
  .filter((name): name is ProductAction => !(OTHERS as readonly string[]).includes(name));
