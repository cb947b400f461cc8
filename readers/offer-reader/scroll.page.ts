interface Scrolled {
  /** Where the page stood before. */
  from: number;
  /** The page shows the end of what belongs to the offer. Other offers may follow without end. */
  isAtEnd: boolean;
}

/** Shows the next part of an offer's page, since pages load much of theirs only then. With a position, it goes there. */
export default function scroll(to: number | null): Scrolled {
  const DESCRIPTION =
    '#description,.module-od-description,.offer-description,[data-module="od_product_description"],[data-module="od_description"]';

  const from = window.scrollY;
  window.scrollTo({ top: to ?? from + window.innerHeight, behavior: 'instant' });
  const end = (document.querySelector(DESCRIPTION) ?? document.documentElement).getBoundingClientRect()
    .bottom;
  return { from, isAtEnd: end <= window.innerHeight + 1 };
}
