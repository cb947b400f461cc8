/** A main image that is drawn from the product's photo, three others and six short texts. All texts are confirmed facts. */
export interface T1Recipe {
  template_id: 'T1';
  version: 1;
  primary_asset_id: string;
  title: FactText;
  subtitle: FactText;
  footer: FactText;
  /** Three. */
  cards: T1Card[];
}

/** A text with the fact that it is taken from. */
export interface FactText {
  text: string;
  fact_source: { fact_id: string; text: string };
}

export interface T1Card {
  /** "card-1" to "card-3". */
  card_id: string;
  /** "fact:" and the id of the fact. */
  selling_point_id: string;
  asset_id: string;
  asset_sha: string;
  label: string;
  fact_source: FactText['fact_source'];
  status: 'ready';
  /** A model draws a scene in place of the photo. */
  generation?: { method: 'ai_scene'; version: 1 };
}
