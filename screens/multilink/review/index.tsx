import { useRound } from '../use-round.ts';

/** A round as the seller checks it. Its frame has the title and the buttons for the whole page. */
export function MultiLinkReviewPanel() {
  const links = useRound(({ links }) => links);
  return <p>{links.length}</p>;
}
