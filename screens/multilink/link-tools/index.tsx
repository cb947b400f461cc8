/** What is needed less often for a link: its title, its images and its SKU texts, each with all that can be done. */
export function LinkTools(_: { linkId: string }) {
  return null;
}
