/** A record that has these fields for certain, although others of its type may lack them. */
export type WithFields<Type, Field extends keyof Type> = Type & Required<Pick<Type, Field>>;
