/** What has become of the plans that were handed over. */
export function MarketingTaskList() {
  return <section />;
}
