/** A value that is stored but hardly ever read, as a short text. Only the host can read it. */
export type Packed<Value> = string & { readonly content?: Value };
