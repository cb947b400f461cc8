/** Words that must not stand in a listing. */

export interface RuleWords {
  banned: string[];
  illegal: string[];
  /** Where the words apply. */
  scope: string[];
  /** For the seller. */
  notice: string;
}

/** A word that was found in a text of a plan. */
export interface RuleHit {
  /** Changes with the text. */
  id: string;
  field: 'title' | 'selling_points' | 'description' | 'audiences' | 'images' | 'sku_copy';
  /** Which entry of the field: its position, or its id. */
  ref: string;
  /** The text's name, for the seller. */
  label: string;
  word: string;
  kind: 'advertising_law' | 'illegal' | 'banned';
  /** A blocking one has to be removed or confirmed. */
  severity: 'blocking' | 'warning';
  /** The next three are only in a hit that the law names. */
  rule_id?: string;
  rule_source?: string;
  rule_guidance?: string;
  /** The text, shortened. */
  text: string;
}
