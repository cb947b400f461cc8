interface Props {
  /** Opens the choice of products. */
  chooseProducts(): void;
  /** Opens the choice of a product's SKUs. The key is that of its item. */
  chooseSkus(itemKey: string): void;
}

/** The kind of activity, its fields, and its products with their discounts. */
export function MarketingPlanForm({ chooseProducts, chooseSkus }: Props) {
  void [chooseProducts, chooseSkus];
  return <section />;
}
