/** By what a page shows whether the seller has to do something in it, and what it is made of. */
export interface PageSigns {
  ready: DocumentReadyState;
  /** It wants a login. */
  login: boolean;
  /** It wants to know whether a person is there. */
  challenge: boolean;
  /** It greets the buyer. */
  positive: boolean;
  titleLength: number;
  hasSku: boolean;
  skuRows: number;
  attributeRows: number;
  galleryRows: number;
}

type DocumentReadyState = 'loading' | 'interactive' | 'complete';
